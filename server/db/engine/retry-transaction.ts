import { hasErrorCode } from '../../../tools/error-code.ts';
import type { Database, DatabaseTransaction } from './database.ts';

/** Serialisation failure and deadlock, as each engine names them. */
const lockConflicts = ['40001', '40P01', 'ER_LOCK_DEADLOCK'];
const uniqueViolations = ['23505', 'ER_DUP_ENTRY'];
const attempts = 3;

/**
 * A transaction that runs again from its start, up to three times in all, when another writer got in its way.
 * The body draws its ids and times itself, writes no file and publishes nothing.
 */
export function retryTransaction<Result>(
  database: Database,
  body: (transaction: DatabaseTransaction) => Promise<Result>,
): Promise<Result> {
  return repeat(() => database.transaction(body), [...lockConflicts, ...uniqueViolations]);
}

/** The same for one statement outside a transaction: the server that ends it for a deadlock has undone all of it. */
export function retryStatement<Answer>(statement: () => Promise<Answer>): Promise<Answer> {
  return repeat(statement, lockConflicts);
}

async function repeat<Result>(run: () => Promise<Result>, conflicts: readonly string[]): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await run();
    } catch (error) {
      if (attempt === attempts || !hasErrorCode(error, ...conflicts)) throw error;
    }
  }
}
