/*
 * Previews and carries out imports of knowledge rows for one owner. Both paths check each row with
 * checkedInput and compare fingerprints with what is known and with the rows before it. The
 * preview turns a refused row into a message and goes on, while the import throws and writes
 * nothing.
 */
import { ZodError } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  type KnowledgeEntry,
  knowledgeFingerprint,
  knowledgeLabel,
} from '../../../shared/knowledge/knowledge.ts';
import type { KnowledgePreview, KnowledgePreviewRow } from '../../../shared/knowledge/knowledge-import.ts';
import type { KnowledgeData } from '../../../shared/knowledge/knowledge-schema.ts';
import type { Database } from '../engine/database.ts';
import { checkedInput, insertInput } from './knowledge-entries.ts';
import { ownerTransaction, readEntries, visibleEntries } from './owner-knowledge.ts';

export const knowledgeImports = { previewImport, importRows };

/** What would become of each row. Nothing is written. */
async function previewImport(
  database: Database,
  owner: string,
  given: readonly unknown[],
): Promise<KnowledgePreview> {
  const known = (await readEntries(database, owner)).map(({ data }) => data);
  const contents = new Set(known.map(knowledgeFingerprint));
  const labels = new Set(known.map(labelKey));
  const rows = given.map((value, index): KnowledgePreviewRow => {
    const row = index + 1;
    try {
      const input = checkedInput(value);
      const [content, label] = [knowledgeFingerprint(input.data), labelKey(input.data)];
      // The content is tested before the label, since equal content has an equal label too. With
      // ZQX unknown, the rows ZQX, ZQX and zqx with another detail give new, duplicate and
      // conflict. Both sets grow after the test, so a row never matches itself.
      const outcome = contents.has(content) ? 'duplicate' : labels.has(label) ? 'conflict' : 'new';
      contents.add(content);
      labels.add(label);
      return { row, input, outcome };
    } catch (error) {
      return { row, error: rowError(error) };
    }
  });
  return { rows, valid: rows.filter(({ input }) => input).length };
}

const labelKey = (data: KnowledgeData) => knowledgeLabel(data).toLowerCase();

/**
 * Only refusals of the input become row messages. Anything else is thrown on and ends the whole
 * preview.
 */
function rowError(error: unknown): string {
  if (error instanceof DomainError) return error.message;
  if (error instanceof ZodError) return '字段不符合要求，请核对必填项、分类及字数限制';
  throw error;
}

/** All rows or none. What the owner sees already is passed over, and missing in the answer. */
async function importRows(
  database: Database,
  owner: string,
  given: readonly unknown[],
): Promise<KnowledgeEntry[]> {
  // Every row is checked before the transaction opens, so one refused row stops the import before
  // its first write.
  const inputs = given.map(checkedInput);
  return ownerTransaction(database, owner, async (transaction) => {
    // Known entries are read again inside the transaction, not taken from a preview that may be
    // out of date. Labels aren't compared here: a row that the preview calls a conflict is
    // inserted.
    const known = await visibleEntries(transaction, owner);
    const contents = new Set(known.map(({ data }) => knowledgeFingerprint(data)));
    const added: KnowledgeEntry[] = [];
    for (const input of inputs) {
      const content = knowledgeFingerprint(input.data);
      if (contents.has(content)) continue;
      contents.add(content);
      added.push(await insertInput(transaction, owner, input));
    }
    return added;
  });
}
