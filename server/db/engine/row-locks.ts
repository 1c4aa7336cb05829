import type { DatabaseTransaction } from './database.ts';

/**
 * Keeps the row from being deleted until the transaction ends; others may do the same at once. False when
 * there is no such row.
 */
export async function lockShared(
  transaction: DatabaseTransaction,
  table: string,
  id: string,
): Promise<boolean> {
  // The lock that a foreign key takes on its parent, as each engine writes it.
  const lock = transaction.kind === 'mysql' ? 'LOCK IN SHARE MODE' : 'FOR KEY SHARE';
  const { rows } = await transaction.query(`SELECT id FROM ${table} WHERE id = $1 ${lock}`, [id]);
  return rows.length > 0;
}
