import type { DatabaseTransaction } from './database.ts';

/*
 * MySQL commits every schema statement at once and has no IF NOT EXISTS for columns and indexes. A schema version that
 * was interrupted runs again from its start, so each change asks first whether it is there.
 */

/** Every table names them: the server's own character set may be any. */
export const tableOptions = 'ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_bin';

export interface TableIndex {
  table: string;
  name: string;
  /** Column names, separated by commas. */
  columns: string;
  unique?: boolean;
}

/**
 * Creates what is missing of these tables and their indexes. The text holds one or more CREATE TABLE statements and no
 * semicolon but those that end them.
 */
export async function createMysqlTables(
  transaction: DatabaseTransaction,
  text: string,
  indexes: readonly TableIndex[] = [],
): Promise<void> {
  for (const statement of text.split(';').map((part) => part.trim())) {
    if (statement) await transaction.exec(completeTable(statement));
  }
  for (const { table, name, columns, unique } of indexes) {
    await ensureIndex(transaction, table, name, columns, unique);
  }
}

function completeTable(statement: string): string {
  const create = statement.replace(/^CREATE TABLE (?!IF NOT EXISTS )/i, 'CREATE TABLE IF NOT EXISTS ');
  return create.endsWith(tableOptions) ? create : `${create} ${tableOptions}`;
}

export async function ensureColumn(
  transaction: DatabaseTransaction,
  table: string,
  column: string,
  definition: string,
): Promise<void> {
  const exists = await isListed(
    transaction,
    `SELECT count(*) AS count FROM information_schema.columns
     WHERE table_schema = database() AND table_name = $1 AND column_name = $2`,
    [table, column],
  );
  if (!exists) await transaction.exec(`ALTER TABLE \`${table}\` ADD COLUMN \`${column}\` ${definition}`);
}

/** Adds the missing ones of these columns, given as names with their definitions. */
export async function ensureColumns(
  transaction: DatabaseTransaction,
  table: string,
  definitions: Record<string, string>,
): Promise<void> {
  for (const [column, definition] of Object.entries(definitions)) {
    await ensureColumn(transaction, table, column, definition);
  }
}

export async function ensureIndex(
  transaction: DatabaseTransaction,
  table: string,
  index: string,
  columns: string,
  unique = false,
): Promise<void> {
  const exists = await isListed(
    transaction,
    `SELECT count(*) AS count FROM information_schema.statistics
     WHERE table_schema = database() AND table_name = $1 AND index_name = $2`,
    [table, index],
  );
  if (exists) return;
  await transaction.exec(`CREATE ${unique ? 'UNIQUE ' : ''}INDEX \`${index}\` ON \`${table}\` (${columns})`);
}

export function hasConstraint(
  transaction: DatabaseTransaction,
  table: string,
  constraint: string,
): Promise<boolean> {
  return isListed(
    transaction,
    `SELECT count(*) AS count FROM information_schema.table_constraints
     WHERE constraint_schema = database() AND table_name = $1 AND constraint_name = $2`,
    [table, constraint],
  );
}

async function isListed(transaction: DatabaseTransaction, text: string, params: string[]): Promise<boolean> {
  const { rows } = await transaction.query(text, params);
  return Number(rows[0]?.count ?? 0) > 0;
}
