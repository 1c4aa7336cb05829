import { hasErrorCode } from '../error-code.ts';
import { backupError } from './backup-error.ts';
import type { DataContext } from './data-context.ts';

/** The code of a check's refusal when all can be read, but a record contradicts its own history. */
export const HISTORY_CONFLICT = 'HISTORY_CONFLICT';

/** Fails when a copied database can't be relied on. One odd record is no reason to be without a backup. */
export async function checkDatabase(context: DataContext, root: string): Promise<void> {
  try {
    await context.database?.('validate', root);
  } catch (error) {
    if (!hasErrorCode(error, HISTORY_CONFLICT)) throw error;
    context.log(`copied as it is: ${backupError(error)}`);
  }
}
