import { confirmedSend } from '../../../shared/messages/send-state.ts';
import type { Message } from '../../../shared/types.ts';
import { wasRefused } from '../../providers/send-outcome.ts';
import { acknowledge } from './accounting.ts';
import { documentBlocked } from './dispatch.ts';
import type { QueueState } from './queue-state.ts';
import { documentText } from './refusals.ts';
import { jobId, receiptOf } from './send-job.ts';
import { adopt } from './start-up.ts';

/** What a channel says of a message that it has taken. Its reports may come in any order. */
export async function takeReport(queue: QueueState, message: Message): Promise<void> {
  if (wasRefused(message)) return takeRefused(queue, message);
  const job = queue.retained.find(({ id, state }) => id === jobId(message) && state === 'failed');
  if (!job || !confirmedSend(message)) return;
  acknowledge(queue, job, receiptOf(message, queue.clock.now()));
  queue.passes.wake();
}

/** A message that its channel took and refuses now is a job again, about which the user decides. */
async function takeRefused(queue: QueueState, message: Message): Promise<void> {
  const id = jobId(message);
  const isKnown = () => queue.removedAccounts.has(message.accountId) || queue.find(id) !== undefined;
  const [, accounting] = [...queue.accounting].find(([job]) => job.id === id) ?? [];
  await accounting?.running;
  // One that was written on the phone was never ours to send, and one that was withdrawn is not to leave again.
  if (message.clientMessageId === null || message.revokedAt || isKnown()) return;
  const account = await queue.needs.repository.accountOfAnyOwner(message.accountId);
  const job = adopt(message, account?.ownerUserId ?? '');
  if (await documentBlocked(queue, job)) job.reason = documentText('failed');
  if (!account || isKnown()) return;
  queue.retained.push(job);
  // Without the file, the next start finds its row.
  await queue.save().catch((error) => queue.logFailure('send_queue_write_failed', error));
}
