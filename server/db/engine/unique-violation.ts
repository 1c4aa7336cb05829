import { hasErrorCode } from '../../../tools/error-code.ts';

/** Whether a write failed because another row has the same unique value. */
export function isUniqueViolation(error: unknown): boolean {
  return hasErrorCode(error, '23505', 'ER_DUP_ENTRY');
}
