import { acquireInstanceLock } from '../../tools/runtime/instance-lock.ts';
import type { Database, DatabaseSettings } from '../db/engine/database.ts';
import { openDatabase } from '../db/open-database.ts';

/** Prints what the command gives back, or its error's message; that one also sets the exit status to 1. */
export async function runCommand(command: () => Promise<string>): Promise<void> {
  try {
    console.log(await command());
  } catch (error) {
    console.error(reasonOf(error));
    process.exitCode = 1;
  }
}

/** A host name may stand for several addresses: when none of them answers, the error has no words but theirs. */
function reasonOf(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  return (
    error.message || (error instanceof AggregateError && error.errors.map(reasonOf).join('\n')) || error.name
  );
}

/** Opens the database for as long as the work takes. It is refused while the application runs on this data root. */
export async function withDatabase<Result>(
  settings: DatabaseSettings,
  work: (database: Database) => Promise<Result>,
): Promise<Result> {
  const lock = await acquireInstanceLock();
  try {
    const database = await openDatabase(settings);
    try {
      return await work(database);
    } finally {
      await database.close();
    }
  } finally {
    await lock.release();
  }
}
