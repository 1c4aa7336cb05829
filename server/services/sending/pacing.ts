import { chatTime } from '../../db/chat-time.ts';
import type { QueueState } from './queue-state.ts';
import type { SendJob } from './send-job.ts';

/** How long the job's conversation still has to rest, in ms. Messages sent from the phone count too. */
export async function pacingWait(queue: QueueState, job: SendJob): Promise<number> {
  const { conversationId } = job.command;
  // A pause is not worth a message: without an answer, what is known here has to do.
  const saidAt = await queue.needs.repository.newestSendTime(conversationId).catch(() => 0);
  const lastSentAt = queue.lastSentAt.get(conversationId) ?? 0;
  const now = queue.clock.now();
  const storedAt = saidAt - (chatTime(now) - now);
  // What has not come yet is not to be waited for.
  if (storedAt > lastSentAt && storedAt <= now) queue.lastSentAt.set(conversationId, storedAt);
  return restOfConversation(queue, job);
}

/** The same from memory, which may not know yet what the phone has sent. */
export function restOfConversation(queue: QueueState, { command }: SendJob): number {
  const restedMs = queue.clock.now() - (queue.lastSentAt.get(command.conversationId) ?? 0);
  // Below 0 the clock has been set back, perhaps by hours.
  return restedMs < 0 ? 0 : Math.max(0, queue.delayMs - restedMs);
}

/** Tells the user why the message is not out yet. */
export function announceWait(queue: QueueState, { command }: SendJob, waitMs: number): void {
  const { accountId, conversationId } = command;
  const rest = waitMs > 0 ? `（还需等待 ${Math.ceil(waitMs / 1000)} 秒）` : '';
  queue.needs.publish('sending.queued', accountId, {
    conversationId,
    message: `为避免触发风控，已放慢发送速度${rest}`,
    waitMs,
    queued: queue.jobs.filter((job) => job.command.accountId === accountId).length,
  });
}
