import {
  arrayKnowledgeFields,
  type KnowledgeField,
  knowledgeFields,
  withSourceColumns,
} from '../../../shared/knowledge/knowledge-import.ts';
import type { KnowledgeData } from '../../../shared/knowledge/knowledge-schema.ts';
import type { KnowledgeKind } from './knowledge-labels.ts';

/** What is typed in each field; lists have one item per line. */
type KnowledgeForm = Partial<Record<KnowledgeField, string>>;

const emptyForm: KnowledgeForm = {
  category: '术语',
  stage: '询盘',
  result: '未知',
  'source.title': '个人编写',
};

export function formOf(kind: KnowledgeKind, data?: KnowledgeData): KnowledgeForm {
  const stored: Record<string, unknown> = data ? withSourceColumns({ ...data }) : emptyForm;
  return Object.fromEntries(
    knowledgeFields[kind].map((field) => {
      const value = stored[field] ?? '';
      return [field, Array.isArray(value) ? value.join('\n') : String(value)];
    }),
  );
}

/** Not checked yet. */
export function dataOf(kind: KnowledgeKind, form: KnowledgeForm): unknown {
  const own = knowledgeFields[kind].filter((field) => !field.startsWith('source.'));
  const source = {
    author: form['source.author'],
    title: form['source.title'],
    url: form['source.url'],
  };
  return {
    kind,
    ...Object.fromEntries(own.map((field) => [field, typedValue(field, form[field] ?? '')])),
    source,
  };
}

function typedValue(field: KnowledgeField, text: string): string | string[] {
  if (!arrayKnowledgeFields.has(field)) return text;
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}
