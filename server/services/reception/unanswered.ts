import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import type { Message } from '../../../shared/types.ts';

/**
 * What the customer still waits for, of a chat as it is now: what the job is about and all that they wrote after it, as far
 * as no message of ours came later. What was said while the connection was lost may have come without a word to the job.
 */
export function unansweredIds(
  messages: readonly Pick<Message, 'id' | 'direction'>[],
  { messageIds }: Pick<ReceptionJob, 'messageIds'>,
): string[] {
  const first = messages.findIndex(({ id }) => messageIds.includes(id));
  const ours = messages.findLastIndex(({ direction }) => direction === 'outbound');
  return first < 0 ? [] : messages.slice(Math.max(first, ours + 1)).map(({ id }) => id);
}
