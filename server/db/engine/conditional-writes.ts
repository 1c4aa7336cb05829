import type { DatabaseTransaction } from './database.ts';
import { parameterList, type SqlValue } from './parameter-values.ts';

type Row = Record<string, SqlValue>;
type Column<Values> = keyof Values & string;

/** Inserts the row, or fails when one of its unique keys is taken. */
export function insertRow(handle: DatabaseTransaction, table: string, row: Row): Promise<void> {
  return insert(handle, table, [row]);
}

/**
 * Inserts the row unless its key is taken; without a key, unless any unique key of the table is. Which writer
 * won shows only when the row is read back by its key, inside a transaction with a locking read.
 */
export function insertIfAbsent<Values extends Row>(
  handle: DatabaseTransaction,
  table: string,
  row: Values,
  key: readonly Column<Values>[] = [],
): Promise<void> {
  return insertAllIfAbsent(handle, table, [row], key);
}

/** The same for at least one row, in one statement. */
export async function insertAllIfAbsent<Values extends Row>(
  handle: DatabaseTransaction,
  table: string,
  rows: readonly Values[],
  key: readonly Column<Values>[] = [],
): Promise<void> {
  const [anyColumn = ''] = Object.keys(rows[0] ?? {}).map(quoted);
  await insert(handle, table, rows, {
    // INSERT IGNORE would also cut long texts and pass over missing parents.
    mysql: `${anyColumn} = ${anyColumn}`,
    postgres: `${conflictTarget(key)} DO NOTHING`,
  });
}

/**
 * Inserts the row, or gives the listed columns of the row with the same key their new values. MySQL also
 * takes a row that shares another unique key: an id in the row is a new one, or that of the row with the same
 * key.
 */
export function upsert<Values extends Row>(
  handle: DatabaseTransaction,
  table: string,
  row: Values,
  key: readonly Column<Values>[],
  columns: readonly Column<Values>[],
): Promise<void> {
  return upsertAll(handle, table, [row], key, columns);
}

/** The same for at least one row, each with another key, in one statement. */
export async function upsertAll<Values extends Row>(
  handle: DatabaseTransaction,
  table: string,
  rows: readonly Values[],
  key: readonly Column<Values>[],
  columns: readonly Column<Values>[],
): Promise<void> {
  const setAll = (newValue: (name: string) => string) =>
    columns.map((column) => `${quoted(column)} = ${newValue(quoted(column))}`).join(', ');
  await insert(handle, table, rows, {
    mysql: setAll((name) => `VALUES(${name})`),
    postgres: `${conflictTarget(key)} DO UPDATE SET ${setAll((name) => `excluded.${name}`)}`,
  });
}

/** The columns of `upsert` when it replaces all that a part of the row holds. */
export const columnsOf = <Values extends Row>(values: Values) => Object.keys(values) as Column<Values>[];

/** Gives the row with the id its new values. An undefined one leaves its column as it is. */
export async function updateRow(
  handle: DatabaseTransaction,
  table: string,
  id: string,
  values: Row,
): Promise<void> {
  const given = Object.entries(values).filter(([, value]) => value !== undefined);
  if (given.length === 0) return;
  const changes = given.map(([name], index) => `${quoted(name)} = $${index + 2}`);
  await handle.query(`UPDATE ${quoted(table)} SET ${changes.join(', ')} WHERE id = $1`, [
    id,
    ...given.map(([, value]) => value),
  ]);
}

async function insert(
  handle: DatabaseTransaction,
  table: string,
  rows: readonly Row[],
  onDuplicate?: { mysql: string; postgres: string },
): Promise<void> {
  const names = Object.keys(rows[0] ?? {});
  const values = rows.map((row) => names.map((name) => row[name]));
  const placeholders = values.map((row, index) => `(${parameterList(row, 1 + index * names.length)})`);
  const otherwise =
    onDuplicate &&
    (handle.kind === 'mysql'
      ? `ON DUPLICATE KEY UPDATE ${onDuplicate.mysql}`
      : `ON CONFLICT ${onDuplicate.postgres}`);
  await handle.query(
    `INSERT INTO ${quoted(table)} (${names.map(quoted).join(', ')}) VALUES ${placeholders.join(', ')} ${otherwise ?? ''}`,
    values.flat(),
  );
}

/** The condition also finds a unique index that covers only the rows that have the key. */
function conflictTarget(key: readonly string[]): string {
  if (key.length === 0) return '';
  const names = key.map(quoted);
  return `(${names.join(', ')}) WHERE ${names.map((name) => `${name} IS NOT NULL`).join(' AND ')}`;
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;
