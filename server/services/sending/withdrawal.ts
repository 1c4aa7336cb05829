import { DomainError } from '../../../shared/domain-error.ts';
import { parkRefused } from './accounting.ts';
import type { QueueState } from './queue-state.ts';
import { notFound, withdrawn } from './refusals.ts';
import { jobId, type SendJob } from './send-job.ts';

/**
 * Takes back a message of the user's whose turn has not come. A new one is refused from then on: the page that asked for it
 * may be asking again right now. One that its user had sent again is what it was before that: failed, or in doubt.
 */
export async function withdraw(
  queue: QueueState,
  owner: string,
  accountId: string,
  clientMessageId: string,
): Promise<void> {
  const { repository } = queue.needs;
  if (!(await repository.getAccount(owner, accountId))) throw notFound();
  const stored = await repository.findMessageByIdempotency(accountId, null, clientMessageId);
  const id = jobId({ accountId, clientMessageId });
  const job = queue.find(id);
  // It leaves only when its user sends it again.
  if (job?.state === 'failed') return;
  if (job ? job.state !== 'queued' : stored) {
    throw new DomainError('SEND_UNDER_WAY', 409, '消息已在发送，无法移除');
  }
  if (job && stored) {
    await parkRefused(queue, job, stored);
    queue.answer(job, withdrawn());
    return;
  }
  queue.withdrawn.add(id);
  if (job) await callOff(queue, job, withdrawn());
}

/** Withdraws a reply of AI reception whose turn has not come yet. */
export async function cancelReception(
  queue: QueueState,
  accountId: string,
  clientMessageId: string,
): Promise<void> {
  const job = queue.jobs.find((active) => active.id === jobId({ accountId, clientMessageId }));
  if (job?.state !== 'queued' || !job.command.receptionJobId) return;
  await callOff(queue, job, new DomainError('RECEPTION_CANCELLED', 409, 'AI 回复已取消'));
}

async function callOff(queue: QueueState, job: SendJob, reason: DomainError): Promise<void> {
  queue.remove(job);
  try {
    await queue.save();
  } finally {
    queue.answer(job, reason);
  }
}
