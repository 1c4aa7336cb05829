import type { Row } from '../../server/db/copy-to-mysql/canonical-values.ts';
import { sourcePages } from '../../server/db/copy-to-mysql/table-pages.ts';
import type { Database, DatabaseTransaction } from '../../server/db/engine/database.ts';
import { communicationTables } from '../../server/db/schema/table-catalogue.ts';

/** A merge under way: rows go from a backup's database into one transaction on the copy of the live one. */
export interface Merge {
  source: Database;
  target: DatabaseTransaction;
  ids: MovedIds;
}

/** For each column that refers to a row: the source's ids with those under which the target has the same. */
export type MovedIds = Record<
  | 'account_id'
  | 'contact_id'
  | 'customer_id'
  | 'conversation_id'
  | 'message_id'
  | 'inbound_message_id'
  | 'up_to_message_id',
  Map<unknown, string>
>;

/** The row as it stands in the target; a reference that has no counterpart there stays. */
export function moveRow<Moved extends object>(row: Moved, ids: MovedIds): Moved {
  const moved: Moved = { ...row };
  for (const [column, counterparts] of Object.entries(ids)) {
    const counterpart = counterparts.get(Reflect.get(row, column));
    if (counterpart !== undefined) Reflect.set(moved, column, counterpart);
  }
  return moved;
}

const ROWS_PER_PAGE = 500;

/** The rows of a table that fit, a page at a time. */
export function readPages(source: Database, name: string, condition?: string): AsyncGenerator<Row[]> {
  const table = communicationTables.find((known) => known.name === name);
  if (!table) throw new Error(`Unknown table: ${name}`);
  return sourcePages(source, table, ROWS_PER_PAGE, condition);
}

/** In SQL on the source, after the name of a column that holds a conversation's id. */
export const isImported = 'IN (SELECT id FROM imported_conversations)';

/** Most merges bring a few conversations back: what belongs to all others isn't even read. */
export async function noteImported(source: Database, conversations: ReadonlySet<unknown>): Promise<void> {
  await source.exec(`
    DROP TABLE IF EXISTS imported_conversations;
    CREATE TEMP TABLE imported_conversations (id TEXT PRIMARY KEY)`);
  await source.query('INSERT INTO imported_conversations SELECT json_array_elements_text($1)', [
    JSON.stringify([...conversations]),
  ]);
}

const incomingRows = (table: string) => `json_populate_recordset(NULL::${table}, $1) AS incoming`;

/**
 * Notes which of these messages the target has under an id of its own: the channel gave them to both sides, for instance
 * to a number that was linked again. They are given as they are to stand in the target.
 */
export async function findMessages({ target, ids }: Merge, messages: readonly object[]): Promise<void> {
  const { rows } = await target.query<{ id: string; own: string }>(
    `SELECT incoming.id, stored.id AS own FROM ${incomingRows('messages')}
     JOIN messages AS stored USING (account_id, conversation_id, provider_message_id)
     WHERE stored.id <> incoming.id`,
    [JSON.stringify(messages)],
  );
  for (const { id, own } of rows) ids.message_id.set(id, own);
}

/** Inserts the rows whose unique keys are all free. */
export async function insertNewRows(
  target: DatabaseTransaction,
  table: string,
  rows: readonly object[],
): Promise<void> {
  if (rows.length === 0) return;
  await target.query(`INSERT INTO ${table} SELECT * FROM ${incomingRows(table)} ON CONFLICT DO NOTHING`, [
    JSON.stringify(rows),
  ]);
}

/**
 * Inserts the rows that the target lacks and leaves the others as they are. The listed columns say which rows are the
 * same: what has only the id or another unique value in common stands in the way of the merge.
 */
export async function addRows(
  target: DatabaseTransaction,
  table: string,
  rows: readonly object[],
  identity: readonly string[],
): Promise<void> {
  if (rows.length === 0) return;
  await insertNewRows(target, table, rows);
  const isSame = identity.map((column) => `stored.${column} = incoming.${column}`).join(' AND ');
  const { rows: displaced } = await target.query(
    `SELECT 1 FROM ${incomingRows(table)}
     WHERE NOT EXISTS (SELECT 1 FROM ${table} AS stored WHERE ${isSame}) LIMIT 1`,
    [JSON.stringify(rows)],
  );
  if (displaced.length > 0) throw new Error('合并记录编号冲突，请选择覆盖或先处理冲突');
}
