import type { Account } from '../../shared/types.ts';
import { failureWords } from '../api/refusal-words.ts';
import { lockNote } from './new-chat-lock.ts';

/** What keeps the account from working as usual, or from all that it can do. */
export function accountProblem({
  lastError,
  newChatsLockedUntil,
}: Pick<Account, 'lastError' | 'newChatsLockedUntil'>): string | null {
  return lastError ? failureWords(lastError) : newChatsLockedUntil && lockNote(newChatsLockedUntil);
}
