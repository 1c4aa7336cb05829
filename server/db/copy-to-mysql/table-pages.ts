import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import type { CatalogueTable } from '../schema/table-catalogue.ts';
import { mysqlValue, type Row } from './canonical-values.ts';

/** What the tool reads from: a connection to PostgreSQL, in a transaction where the data may change meanwhile. */
export type Source = Pick<DatabaseTransaction, 'query'>;

/**
 * The rows of a table of the source, ordered by key as MySQL orders them. No index of the source has this order, so
 * a cursor lets the server sort once; a query for each page would sort the table as many times.
 */
export async function* sourcePages(
  source: Source,
  table: CatalogueTable,
  size: number,
  condition = 'true',
): AsyncGenerator<Row[]> {
  const key = table.primaryKey.map((column) => `${identifier(column)} COLLATE "C"`);
  await source.query(
    `DECLARE copied_rows NO SCROLL CURSOR WITH HOLD FOR
     SELECT ${table.columns.map(identifier).join(', ')} FROM ${identifier(table.name)}
     WHERE ${condition} ORDER BY ${key.join(', ')}`,
  );
  try {
    while (true) {
      const { rows } = await source.query<Row>(`FETCH ${size} FROM copied_rows`);
      if (rows.length === 0) return;
      yield rows;
    }
  } finally {
    // A failed transaction refuses this, and has closed the cursor itself.
    await source.query('CLOSE copied_rows').catch(() => {});
  }
}

/** The rows of a table on MySQL in the order of its primary key, under the column names of the source. */
export async function* targetPages(
  target: DatabaseTransaction,
  table: CatalogueTable,
  size: number,
): AsyncGenerator<Row[]> {
  const columns = table.columns.map((column) => `${mysqlColumn(column)} AS ${identifier(column)}`);
  const key = table.primaryKey.map(mysqlColumn);
  let last: SqlValue[] = [];
  while (true) {
    const { rows } = await target.query<Row>(
      `SELECT ${columns.join(', ')} FROM ${identifier(table.name)} ${last.length ? `WHERE ${keyAfter(key)}` : ''}
       ORDER BY ${key.join(', ')} LIMIT ${size}`,
      last,
    );
    const row = rows.at(-1);
    if (!row) return;
    yield rows;
    last = table.primaryKey.map((column) => row[column]);
  }
}

/** Compared as a row value, `(a, b) > ($1, $2)`, the key would be searched from the table's start. */
function keyAfter([column, ...rest]: string[], parameter = 1): string {
  const after = `${column} > $${parameter}`;
  if (rest.length === 0) return after;
  return `(${after} OR (${column} = $${parameter} AND ${keyAfter(rest, parameter + 1)}))`;
}

/** Writes the rows over those with the same keys, in statements that the server's largest packet can hold. */
export async function upsertPage(
  target: DatabaseTransaction,
  table: CatalogueTable,
  rows: readonly Row[],
  largestPacket: number,
): Promise<void> {
  const columns = table.columns.map(mysqlColumn);
  const replaced = table.columns
    .filter((column) => !table.primaryKey.includes(column))
    .map((column) => `${mysqlColumn(column)} = VALUES(${mysqlColumn(column)})`);
  const values = rows.map((row) => table.columns.map((column) => mysqlValue(table, column, row[column])));
  for (const part of parts(values, largestPacket / 2)) {
    let parameter = 0;
    const tuples = part.map((row) => `(${row.map(() => `$${++parameter}`).join(', ')})`);
    await target.query(
      `INSERT INTO ${identifier(table.name)} (${columns.join(', ')}) VALUES ${tuples.join(', ')}
       ON DUPLICATE KEY UPDATE ${replaced.join(', ')}`,
      part.flat(),
    );
  }
}

/** Half a packet leaves room for the characters that are escaped. */
function* parts(rows: SqlValue[][], limit: number): Generator<SqlValue[][]> {
  let part: SqlValue[][] = [];
  let bytes = 0;
  for (const row of rows) {
    const rowBytes = row.reduce<number>((sum, value) => sum + Buffer.byteLength(String(value)) + 4, 0);
    if (part.length > 0 && bytes + rowBytes > limit) {
      yield part;
      part = [];
      bytes = 0;
    }
    part.push(row);
    bytes += rowBytes;
  }
  if (part.length > 0) yield part;
}

/** MySQL reserves the word TRIGGER. */
const mysqlColumn = (column: string) => identifier(column === 'trigger' ? 'trigger_type' : column);

function identifier(name: string): string {
  if (!/^[a-z_][a-z0-9_]*$/.test(name)) throw new Error(`Unsafe SQL identifier: ${name}`);
  return `"${name}"`;
}
