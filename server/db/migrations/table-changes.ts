import type { DatabaseTransaction } from '../engine/database.ts';
import { createMysqlTables, ensureColumns, ensureIndex, type TableIndex } from '../engine/mysql-schema.ts';

/*
 * What a schema version changes, written once, for PostgreSQL. All of it may run again, since a version that was
 * interrupted on MySQL has left half of its changes.
 */

/**
 * Creates tables and their indexes. The text holds one or more CREATE TABLE statements, with their types in capitals
 * and no semicolon but those that end them. MySQL asks for more: a column with a default, a key or an index is a
 * VARCHAR(n), not TEXT, and a foreign key stands in a line of its own below the columns.
 */
export async function createTables(
  transaction: DatabaseTransaction,
  text: string,
  indexes: readonly TableIndex[] = [],
): Promise<void> {
  if (transaction.kind === 'mysql') return createMysqlTables(transaction, mysqlTypes(text), indexes);
  await transaction.exec(text.replace(/CREATE TABLE (?!IF NOT EXISTS )/g, 'CREATE TABLE IF NOT EXISTS '));
  for (const index of indexes) await addIndex(transaction, index);
}

/** Adds columns, given as names with their definitions. */
export async function addColumns(
  transaction: DatabaseTransaction,
  table: string,
  definitions: Record<string, string>,
): Promise<void> {
  if (transaction.kind === 'mysql') {
    const types = Object.entries(definitions).map(([name, definition]) => [name, mysqlTypes(definition)]);
    return ensureColumns(transaction, table, Object.fromEntries(types));
  }
  for (const [name, definition] of Object.entries(definitions)) {
    await transaction.exec(`ALTER TABLE ${table} ADD COLUMN IF NOT EXISTS ${name} ${definition}`);
  }
}

export async function addIndex(transaction: DatabaseTransaction, index: TableIndex): Promise<void> {
  const { table, name, columns, unique = false } = index;
  if (transaction.kind === 'mysql') return ensureIndex(transaction, table, name, columns, unique);
  await transaction.exec(
    `CREATE ${unique ? 'UNIQUE ' : ''}INDEX IF NOT EXISTS ${name} ON ${table} (${columns})`,
  );
}

/** TEXT would end at 64 KB there. */
function mysqlTypes(definition: string): string {
  return definition
    .replace(/\bTEXT\b/g, 'LONGTEXT')
    .replace(/\bTIMESTAMPTZ\b/g, 'DATETIME(3)')
    .replace(/\bDOUBLE PRECISION\b/g, 'DOUBLE');
}
