import {
  type KnowledgeMapping,
  knowledgeFields,
  parseKnowledgeCsv,
  withSourceColumns,
} from '../../../shared/knowledge/knowledge-import.ts';
import { decodedText } from '../../../shared/text.ts';
import type { KnowledgeKind } from './knowledge-labels.ts';

const MAX_BYTES = 2 * 1024 * 1024;
const MAX_ROWS = 500;

/** What `send` answers to all rows. The server takes no more than so many at a time. */
export async function inPortions<Row, Answer>(
  rows: readonly Row[],
  send: (portion: Row[], from: number) => Promise<Answer[]>,
): Promise<Answer[]> {
  const answers: Answer[] = [];
  for (let from = 0; from < rows.length; from += MAX_ROWS) {
    answers.push(...(await send(rows.slice(from, from + MAX_ROWS), from)));
  }
  return answers;
}

type Row = Record<string, unknown>;

export interface KnowledgeFile {
  rows: Row[];
  /** Its rows are whole entries, as in an export: their fields need no columns. */
  whole: boolean;
  /** Of all rows. */
  columns: string[];
}

/** What a chosen file holds; a failure is worded for the user. */
export async function readKnowledgeFile(file: File): Promise<KnowledgeFile> {
  if (file.size > MAX_BYTES) throw new Error('文件请控制在2MB以内，每次最多500条');
  const text = decodedText(new Uint8Array(await file.arrayBuffer()));
  if (text === undefined) throw new Error('文件编码无法识别，请另存为 UTF-8 后再导入');
  const records = /\.csv$/i.test(file.name) ? parseKnowledgeCsv(text) : recordsOf(text);
  const isRead = Array.isArray(records) && records.length > 0;
  // An export can be read back, however many entries it has.
  const whole = isRead && records.every((record) => isRow(record) && 'data' in record);
  if (!isRead || (!whole && records.length > MAX_ROWS)) {
    throw new Error('请选择包含1–500条记录的JSON数组或CSV');
  }
  if (!records.every(isRow)) throw new Error('每条记录应为一个对象');
  if (whole) return { rows: records, whole, columns: [] };
  const rows = records.map(withSourceColumns);
  return { rows, whole: false, columns: [...new Set(rows.flatMap(Object.keys))] };
}

function recordsOf(text: string): unknown {
  try {
    const content: unknown = JSON.parse(text);
    return isRow(content) ? content.entries : content;
  } catch {
    throw new Error('读取失败：文件内容不是有效的 JSON');
  }
}

function isRow(value: unknown): value is Row {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Each field takes the column of its own name. */
export function mappingByName(kind: KnowledgeKind, columns: readonly string[]): KnowledgeMapping {
  const named = knowledgeFields[kind].filter((field) => columns.includes(field));
  return Object.fromEntries(named.map((field) => [field, field]));
}
