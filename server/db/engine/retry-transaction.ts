import type { Database, DatabaseTransaction } from './database.ts';

/** Unique violation, serialisation failure and deadlock, as each engine names them. */
const conflictCodes = new Set<unknown>(['23505', '40001', '40P01', 'ER_DUP_ENTRY', 'ER_LOCK_DEADLOCK']);
const attempts = 3;

/**
 * A transaction that runs again from its start, up to three times in all, when another writer got in its way.
 * The body draws its ids and times itself, writes no file and publishes nothing.
 */
export async function retryTransaction<Result>(
  database: Database,
  body: (transaction: DatabaseTransaction) => Promise<Result>,
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await database.transaction(body);
    } catch (error) {
      if (attempt === attempts || !isConflict(error)) throw error;
    }
  }
}

function isConflict(error: unknown): boolean {
  return error instanceof Error && 'code' in error && conflictCodes.has(error.code);
}
