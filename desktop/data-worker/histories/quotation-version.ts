import { isDeepStrictEqual } from 'node:util';
import { type Merge, moveRow } from '../merge-rows.ts';
import { readParties } from './history-rows.ts';
import type { Refuse } from './record-histories.ts';

/** A row of `workbench_documents`, by the columns that are named here. */
interface DocumentRow {
  id: string;
  owner_user_id: string;
  type: string;
  number: string;
  account_id: string;
  contact_id: string;
  conversation_id: string;
  root_id: string;
  parent_id: string | null;
  quote_id: string;
  revisions_given: number | null;
}

/** The target's documents for those of the source; undefined while the versions behind one are followed. */
export type ResolvedQuotes = Map<string, DocumentRow | undefined>;

/**
 * Finds the target's very same version of a document of the source, with all versions that it goes back to. An equal
 * number alone does not make it the same.
 */
export async function resolveQuote(
  merge: Merge,
  resolved: ResolvedQuotes,
  id: string,
  refuse: Refuse,
): Promise<DocumentRow> {
  const known = resolved.get(id);
  if (known) return known;
  if (resolved.has(id)) throw refuse('报价版本链循环');
  resolved.set(id, undefined);

  const { source, target, ids } = merge;
  const { rows: documents } = await source.query<DocumentRow>(
    'SELECT * FROM workbench_documents WHERE id = $1',
    [id],
  );
  const [document] = documents;
  if (!document) throw refuse('来源报价版本缺失');
  const { owner_user_id, number, account_id, contact_id, conversation_id } = document;
  const parties = await readParties(source, conversation_id);
  const isSound =
    parties?.owner_user_id === owner_user_id &&
    parties.account_id === account_id &&
    parties.contact_id === contact_id;
  if (!isSound) throw refuse('来源报价 owner 或联系人关联冲突');

  const { rows: candidates } = await target.query<DocumentRow>(
    'SELECT * FROM workbench_documents WHERE id = $1 OR (owner_user_id = $2 AND number = $3)',
    [id, owner_user_id, number],
  );
  const [found] = candidates;
  if (!found || candidates.length > 1) {
    throw refuse('本地缺少唯一的同版本报价，已有会话不会自动补入来源单据');
  }
  const counterpart = async (reference: string) =>
    reference === id ? found.id : (await resolveQuote(merge, resolved, reference, refuse)).id;
  const expected: DocumentRow = {
    ...moveRow(document, ids),
    id: found.id,
    root_id: await counterpart(document.root_id),
    parent_id: document.parent_id && (await counterpart(document.parent_id)),
    quote_id: await counterpart(document.quote_id),
    // Tells of later revisions, and nothing of this one.
    revisions_given: found.revisions_given,
  };
  if (!isDeepStrictEqual(found, expected)) throw refuse('报价版本、owner、关联或完整快照与本地不同');
  resolved.set(id, found);
  return found;
}
