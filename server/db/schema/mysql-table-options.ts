import type { DatabaseTransaction } from '../engine/database.ts';
import { ensureIndex } from '../migrations/mysql/schema-checks.ts';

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
 * Creates what is missing of these tables and their indexes. The text holds one or more CREATE TABLE
 * statements and no semicolon but those that end them.
 */
export async function createTables(
  database: DatabaseTransaction,
  text: string,
  indexes: readonly TableIndex[] = [],
): Promise<void> {
  if (database.kind !== 'mysql') {
    await database.exec(text);
    for (const { table, name, columns, unique } of indexes) {
      await database.exec(
        `CREATE ${unique ? 'UNIQUE ' : ''}INDEX IF NOT EXISTS ${name} ON ${table} (${columns})`,
      );
    }
    return;
  }
  for (const statement of text.split(';').map((part) => part.trim())) {
    if (statement) await database.exec(mysqlTable(statement));
  }
  for (const { table, name, columns, unique } of indexes) {
    await ensureIndex(database, table, name, columns, unique);
  }
}

function mysqlTable(statement: string): string {
  const create = statement.replace(/^CREATE TABLE (?!IF NOT EXISTS )/i, 'CREATE TABLE IF NOT EXISTS ');
  return create.endsWith(tableOptions) ? create : `${create} ${tableOptions}`;
}
