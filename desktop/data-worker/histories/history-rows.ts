import { isDeepStrictEqual } from 'node:util';
import type { DatabaseTransaction } from '../../../server/db/engine/database.ts';
import { parameterList, type SqlValue } from '../../../server/db/engine/parameter-values.ts';
import { insertNewRows, type Merge } from '../merge-rows.ts';

interface HistoryTables {
  records: string;
  revisions: string;
}

/** Whether the target has the record and all these revisions exactly as they come. Later revisions may follow there. */
export async function holdsHistory(
  target: DatabaseTransaction,
  tables: HistoryTables,
  record: { id: string },
  revisions: readonly object[],
): Promise<boolean> {
  const records = await target.query(`SELECT * FROM ${tables.records} WHERE id = $1`, [record.id]);
  const stored = await target.query(
    `SELECT * FROM ${tables.revisions} WHERE record_id = $1 ORDER BY version LIMIT ${revisions.length}`,
    [record.id],
  );
  return isDeepStrictEqual([...records.rows, ...stored.rows], [record, ...revisions]);
}

/** The unique keys of both tables of revisions. */
export const revisionKeys = [['id'], ['record_id', 'version'], ['owner_user_id', 'request_id']];

/** Inserts the row unless the target has it. Another row under one of its keys is a conflict. */
export async function addUnlessEqual(
  target: DatabaseTransaction,
  table: string,
  row: object,
  keys: readonly (readonly string[])[],
  conflict: () => Error,
): Promise<void> {
  const values: Record<string, SqlValue> = { ...row };
  const params: SqlValue[] = [];
  const isMeant = keys.map((columns) => {
    const key = columns.map((column) => values[column]);
    params.push(...key);
    return `(${columns.join(', ')}) = (${parameterList(key, params.length - key.length + 1)})`;
  });
  const { rows } = await target.query(`SELECT * FROM ${table} WHERE ${isMeant.join(' OR ')}`, params);
  if (rows.length === 0) return insertNewRows(target, table, [row]);
  if (rows.length > 1 || !isDeepStrictEqual(rows[0], values)) throw conflict();
}

/** Whose conversation it is. */
interface ConversationParties {
  owner_user_id: string | null;
  account_id: string;
  contact_id: string;
}

/** Nothing for a conversation that is gone, or whose contact is on another account. */
export async function readParties(
  handle: DatabaseTransaction,
  conversationId: string,
): Promise<ConversationParties | undefined> {
  const { rows } = await handle.query<ConversationParties>(
    `SELECT a.owner_user_id, c.account_id, c.contact_id
     FROM conversations c
     JOIN channel_accounts a ON a.id = c.account_id
     JOIN contacts p ON p.id = c.contact_id AND p.account_id = c.account_id
     WHERE c.id = $1`,
    [conversationId],
  );
  return rows[0];
}

interface PlacedRecord {
  owner_user_id: string;
  account_id: string;
  conversation_id: string;
}

/**
 * Whether the target has the conversation that a record belongs to; without it, the chat was removed for good before the
 * backup was made. The record stays with the person there, whose number may have been corrected since it was noted.
 */
export async function hasConversation(
  { source, target, ids }: Merge,
  record: PlacedRecord,
  moved: PlacedRecord,
  conflicts: { inSource: () => Error; inTarget: () => Error; ofPerson: () => Error },
): Promise<boolean> {
  const from = await readParties(source, record.conversation_id);
  const to = await readParties(target, moved.conversation_id);
  if (!from && !to) return false;
  if (from && !belongsTo(from, record)) throw conflicts.inSource();
  if (!to || !belongsTo(to, moved)) throw conflicts.inTarget();
  if (from && ids.contact_id.get(from.contact_id) !== to.contact_id) throw conflicts.ofPerson();
  return true;
}

function belongsTo(parties: ConversationParties, record: PlacedRecord): boolean {
  return parties.owner_user_id === record.owner_user_id && parties.account_id === record.account_id;
}
