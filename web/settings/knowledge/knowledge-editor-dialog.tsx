import { useState } from 'react';
import {
  type KnowledgeEntry,
  knowledgeCategories,
  knowledgeResults,
  knowledgeStages,
} from '../../../shared/knowledge/knowledge.ts';
import {
  arrayKnowledgeFields,
  type KnowledgeField,
  knowledgeFieldLabels,
  knowledgeFields,
} from '../../../shared/knowledge/knowledge-import.ts';
import { type KnowledgeInput, knowledgeInputSchema } from '../../../shared/knowledge/knowledge-schema.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshKnowledge } from '../../api/refresh.ts';
import { inForm } from '../../editing/merge-changes.ts';
import { NewRecord } from '../../editing/new-record.ts';
import { useRecordForm } from '../../editing/use-record-form.ts';
import type { TypedFor } from '../../format/field-words.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Input, TextArea } from '../../ui/field.tsx';
import { GuardedModal } from '../../ui/guarded-modal.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { Select } from '../../ui/select.tsx';
import { dataOf, formOf } from './knowledge-form.ts';
import { type KnowledgeKind, kindLabels } from './knowledge-labels.ts';

interface KnowledgeEditorDialogProps {
  kind: KnowledgeKind;
  /** Without one a new entry is written. */
  entry?: KnowledgeEntry | undefined;
  onClose: () => void;
}

export function KnowledgeEditorDialog({ kind, entry, onClose }: KnowledgeEditorDialogProps) {
  const [creation] = useState(() => new NewRecord<KnowledgeInput>());
  const { data, dirty, edit, submit, busy, error } = useRecordForm({
    stored: entry,
    fieldsOf: (read: KnowledgeEntry | undefined) => fieldsOf(kind, read),
    read: async () => entry && apiClient.knowledgeEntry(entry.id),
    save(whole) {
      const input = inForm(whole, (typed) => checked(kind, typed));
      if (entry) return apiClient.saveKnowledge(input, entry.id);
      return creation.save<KnowledgeEntry>(input, {
        create: apiClient.addKnowledge,
        correct: (made, over) => apiClient.saveKnowledge(over(made), made.id),
      });
    },
    refresh: refreshKnowledge,
    onSaved: onClose,
  });

  return (
    <GuardedModal
      title={`${entry ? '编辑' : '新增'}${kindLabels[kind]}`}
      width="large"
      locked={busy}
      dirty={dirty}
      onClose={onClose}
      onSubmit={() => submit(data)}
      actions={
        <>
          <Button disabled={busy} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" kind="primary" busy={busy}>
            {busy ? '保存中…' : '保存'}
          </Button>
        </>
      }
    >
      <p className="note">
        内容只作知识参考；可记录佣金、利润等通用术语；不要录入内部成本、具体财务数值或客户联系方式。
      </p>
      {knowledgeFields[kind].map((field) => (
        <Field key={field} label={knowledgeFieldLabels[field]}>
          <Control
            field={field}
            value={data[field] ?? ''}
            onChange={({ target }) => edit({ [field]: target.value })}
          />
        </Field>
      ))}
      {error && <AlertLine>{error.message}</AlertLine>}
    </GuardedModal>
  );
}

/** The texts of the fields, with the marks that an entry keeps. */
function fieldsOf(kind: KnowledgeKind, entry?: KnowledgeEntry) {
  const { active = true, favorite = false, review } = entry ?? {};
  return { ...formOf(kind, entry?.data), active, favorite, reviewStatus: review?.status, tags: review?.tags };
}

function checked(kind: KnowledgeKind, typed: ReturnType<typeof fieldsOf>): KnowledgeInput {
  const { active, favorite, reviewStatus, tags, ...form } = typed;
  const input = knowledgeInputSchema.safeParse({
    data: dataOf(kind, form),
    active,
    favorite,
    reviewStatus,
    tags,
  } satisfies TypedFor<typeof knowledgeInputSchema>);
  if (input.success) return input.data;
  throw new Error('请填写必填字段，并检查词条一句话≤40字、详细说明≤300字及来源链接。');
}

const choices: { readonly [Field in KnowledgeField]?: readonly string[] } = {
  category: knowledgeCategories,
  stage: knowledgeStages,
  result: knowledgeResults,
};
const longTexts: ReadonlySet<KnowledgeField> = new Set([
  'detail',
  'response',
  'customerSay',
  'blocker',
] as const);
const limits: { readonly [Field in KnowledgeField]?: number } = { short: 40, detail: 300 };

interface ControlProps {
  field: KnowledgeField;
  value: string;
  onChange: (event: { target: { value: string } }) => void;
}

function Control({ field, value, onChange }: ControlProps) {
  const options = choices[field];
  if (options) {
    return (
      <Select value={value} onChange={onChange}>
        {options.map((option) => (
          <option key={option}>{option}</option>
        ))}
      </Select>
    );
  }
  const rest = { value, onChange, maxLength: limits[field] };
  if (arrayKnowledgeFields.has(field) || longTexts.has(field)) return <TextArea rows={3} {...rest} />;
  return <Input {...rest} />;
}
