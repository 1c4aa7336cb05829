import type { DatabaseTransaction } from '../../engine/database.ts';

/*
 * MySQL commits every schema statement at once and has no IF NOT EXISTS for columns and indexes. A version that was
 * interrupted runs again from its start, so each change asks first whether it is there.
 */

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
