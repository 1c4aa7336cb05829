import { DomainError } from '../domain-error.ts';
import { type KnowledgeEntry, knowledgeCategories } from './knowledge.ts';
import type { KnowledgeData, KnowledgeInput } from './knowledge-schema.ts';

type Kind = KnowledgeData['kind'];

export const knowledgeFieldLabels = {
  term: '英文 / 缩写',
  termZh: '中文名',
  category: '分类',
  short: '一句话（≤40字）',
  detail: '详细说明（≤300字）',
  related: '相关关键词（每行一项）',
  stage: '阶段',
  title: '标题',
  customerMayAsk: '客户可能问',
  youShouldAsk: '你应该问',
  pitfalls: '常见坑',
  checklist: '执行清单',
  scene: '场景',
  customerSay: '客户表达（改写）',
  blocker: '卡点',
  response: '参考应对建议',
  result: '原案结果',
  reusableLines: '可复用表达',
  'source.author': '来源作者 / 机构',
  'source.title': '来源标题',
  'source.url': '来源链接',
};
export type KnowledgeField = keyof typeof knowledgeFieldLabels;

const sourceFields = ['source.author', 'source.title', 'source.url'] as const;

/** What is filled in for each kind, in this order. */
export const knowledgeFields: Record<Kind, readonly KnowledgeField[]> = {
  term: ['term', 'termZh', 'category', 'short', 'detail', 'related', ...sourceFields],
  sop: ['stage', 'title', 'customerMayAsk', 'youShouldAsk', 'pitfalls', 'checklist', ...sourceFields],
  case: ['scene', 'customerSay', 'blocker', 'response', 'result', 'reusableLines', ...sourceFields],
};

/** Fields that hold a list. */
export const arrayKnowledgeFields: ReadonlySet<KnowledgeField> = new Set([
  'related',
  'customerMayAsk',
  'youShouldAsk',
  'pitfalls',
  'checklist',
  'reusableLines',
] as const);

/** What a row of an import will become: same content is skipped, a known label with other content is a second entry. */
export type ImportOutcome = 'new' | 'duplicate' | 'conflict';

export interface KnowledgePreviewRow {
  /** From 1. */
  row: number;
  input?: KnowledgeInput;
  outcome?: ImportOutcome;
  error?: string;
}

export interface KnowledgePreview {
  rows: KnowledgePreviewRow[];
  /** How many rows can be imported. */
  valid: number;
}

/** All that the owner sees, in the form in which it can be imported again. */
export function knowledgeExportDocument(entries: readonly KnowledgeEntry[], exportedAt: string) {
  return {
    version: 1,
    exportedAt,
    entries: entries.map(({ data, active, favorite, review }) => ({
      data,
      active,
      favorite,
      reviewStatus: review.status,
      tags: review.tags,
    })),
  };
}
export type KnowledgeExport = ReturnType<typeof knowledgeExportDocument>;

/** One record for each row below the header. Blank rows count for nothing. */
export function parseKnowledgeCsv(text: string): Record<string, string>[] {
  const [header = [], ...rows] = csvRows(text.replace(/^\uFEFF/, ''));
  const names = header.map((name) => name.trim());
  if (names.length === 0 || names.includes('') || new Set(names).size < names.length) {
    throw unreadable('CSV 表头不能为空或重复');
  }
  return rows.map((cells) => Object.fromEntries(names.map((name, index) => [name, cells[index] ?? ''])));
}

/** Both characters of a line end count: the row between them is blank. */
function csvRows(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let quoted = false;
  const endRow = () => {
    row.push(cell);
    if (row.some((value) => value.trim())) rows.push(row);
    [row, cell] = [[], ''];
  };
  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index);
    if (character === '"') {
      if (quoted && text[index + 1] === '"') {
        cell += '"';
        index++;
      } else if (quoted || cell === '') quoted = !quoted;
      else throw unreadable('CSV 引号位置无效');
    } else if (quoted) cell += character;
    else if (character === ',') {
      row.push(cell);
      cell = '';
    } else if (character === '\n' || character === '\r') endRow();
    else cell += character;
  }
  if (quoted) throw unreadable('CSV 引号未闭合');
  endRow();
  return rows;
}

const unreadable = (message: string) => new DomainError('KNOWLEDGE_CSV', 422, message);

/** A record whose source stands beside its other fields, as the columns of a table do. */
export function withSourceColumns(record: Record<string, unknown>): Record<string, unknown> {
  const { source } = record;
  if (typeof source !== 'object' || source === null) return record;
  const columns = Object.entries(source).map(([name, value]) => [`source.${name}`, value]);
  return { ...record, ...Object.fromEntries(columns) };
}

/** For each field the column that fills it. */
export type KnowledgeMapping = { readonly [Field in KnowledgeField]?: string };

/** What is to be written for each record. Whether it may be written only the server's preview tells. */
export function mappedKnowledgeRows(
  rows: readonly Record<string, unknown>[],
  mapping: KnowledgeMapping,
  kind: Kind,
): { data: Record<string, unknown>; active: true; favorite: false }[] {
  return rows.map((record) => {
    const source: Record<string, string> = { author: '', title: '用户导入', url: '' };
    const data: Record<string, unknown> = { kind, source };
    for (const field of knowledgeFields[kind]) {
      const column = mapping[field] ?? '';
      const value = Object.hasOwn(record, column) ? record[column] : '';
      const text = textOf(value);
      if (arrayKnowledgeFields.has(field)) data[field] = Array.isArray(value) ? value : listOf(text);
      else if (!field.startsWith('source.')) data[field] = text;
      else if (text) source[field.slice('source.'.length)] = text;
    }
    if (kind === 'term') data.category ||= knowledgeCategories[0];
    if (kind === 'case') data.result ||= '未知';
    return { data, active: true, favorite: false };
  });
}

function textOf(value: unknown): string {
  return (typeof value === 'string' ? value : (JSON.stringify(value ?? '') ?? '')).trim();
}

function listOf(text: string): unknown {
  if (text.startsWith('[')) {
    try {
      return JSON.parse(text);
    } catch {
      return [text];
    }
  }
  return text
    .split(/\r?\n|[|；]/)
    .map((item) => item.trim())
    .filter(Boolean);
}
