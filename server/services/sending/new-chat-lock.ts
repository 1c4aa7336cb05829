import { newChatLock } from '../../../shared/accounts/new-chat-lock.ts';
import type { Account } from '../../../shared/types.ts';
import type { QueueState } from './queue-state.ts';
import type { SendJob } from './send-job.ts';

/** Until when the job must not be sent again. A customer who has written since it was refused is no stranger any more. */
export async function lockedUntil(
  { needs }: QueueState,
  { command, strangerAt, state }: SendJob,
  account: Account,
): Promise<string | null> {
  if (!account.newChatsLockedUntil || state === 'sent') return null;
  const conversation = await needs.repository.conversationOfAnyOwner(command.conversationId);
  return conversation && newChatLock(account, conversation, strangerAt);
}
