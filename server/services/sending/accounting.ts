import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend } from '../../../shared/messages/send-state.ts';
import type { Message, MessageStatus } from '../../../shared/types.ts';
import type { ProviderReceipt } from '../../providers/channel-provider.ts';
import { SentButNotRecorded } from '../../providers/send-outcome.ts';
import type { QueueState } from './queue-state.ts';
import { messageContent, type RetainedState, type SendJob, textFingerprint } from './send-job.ts';

const FIRST_RETRY_MS = 1000;
const LAST_RETRY_MS = 60_000;

/** Keeps a job that did not leave, or perhaps did, until the user or the channel decides. Never fails. */
export async function park(queue: QueueState, job: SendJob, state: RetainedState): Promise<void> {
  // Its account may have been removed meanwhile.
  if (!queue.has(job)) return;
  retain(queue, job, state);
  // File and row each keep the job when the other cannot.
  await queue.save().catch((error) => queue.logFailure('send_queue_write_failed', error));
  await recordRetained(queue, job, state);
}

/** The channel has refused the job, which says nothing of an earlier attempt that was in doubt. */
export async function parkRefused(queue: QueueState, job: SendJob, message?: Message | null): Promise<void> {
  if (job.wasInDoubt && message) await queue.needs.repository.updateMessageStatus(message.id, 'unknown');
  await park(queue, job, job.wasInDoubt ? 'unknown' : 'failed');
}

export function retain(queue: QueueState, job: SendJob, state: RetainedState): void {
  job.state = state;
  queue.jobs = queue.jobs.filter((other) => other !== job);
  if (!queue.retained.includes(job)) queue.retained.push(job);
}

/** Shows the job's state in the chat. */
export async function recordRetained(queue: QueueState, job: SendJob, state: RetainedState): Promise<void> {
  const { repository, publish } = queue.needs;
  try {
    const stored = await ensureMessage(queue, job, state);
    if (confirmedSend(stored)) return;
    const message = await repository.updateUnconfirmedMessageStatus(stored.id, state);
    publish('message.status.changed', message.accountId, message);
  } catch (error) {
    queue.logFailure('send_queue_row_failed', error);
  }
}

/** The message's row, which a job that never reached its channel does not have yet. */
export function ensureMessage(queue: QueueState, job: SendJob, status: MessageStatus): Promise<Message> {
  const { accountId, conversationId, clientMessageId } = job.command;
  return queue.needs.repository.createMessage({
    ...messageContent(job),
    accountId,
    conversationId,
    clientMessageId,
    direction: 'outbound',
    status,
  });
}

/** Parks a job that may have left, and says so to those who wait for it. */
export async function failClosed(queue: QueueState, job: SendJob, error: Error): Promise<void> {
  await park(queue, job, 'unknown');
  queue.answer(job, error);
}

/** From here on the message has left, whatever else fails. */
export function acknowledge(queue: QueueState, job: SendJob, receipt: ProviderReceipt): void {
  job.receipt ??= receipt;
  job.state = 'sent';
  queue.lastSentAt.set(job.command.conversationId, queue.clock.now());
  queue.activate(job);
}

/** Brings the local records in line with a message that has left; after a failure again, ever less often. */
export function startAccounting(queue: QueueState, job: SendJob): void {
  const attempts = queue.accounting.get(job) ?? { failures: 0, nextAt: 0 };
  if (attempts.running || attempts.nextAt > queue.clock.now()) return;
  queue.accounting.set(job, attempts);
  attempts.running = repair(queue, job)
    .then((message) => {
      queue.accounting.delete(job);
      queue.answer(job, message);
    })
    .catch((error) => {
      const waitMs = Math.min(LAST_RETRY_MS, FIRST_RETRY_MS * 2 ** attempts.failures);
      attempts.failures++;
      attempts.nextAt = queue.clock.now() + waitMs;
      queue.logFailure('send_accounting_failed', error);
      if (job.receipt) queue.answer(job, new SentButNotRecorded(job.receipt));
      queue.passes.wake(waitMs);
    })
    .finally(() => {
      attempts.running = undefined;
    });
}

/** One attempt. What is done stays done, so that nothing is counted twice. */
async function repair(queue: QueueState, job: SendJob): Promise<Message> {
  const { repository, publish } = queue.needs;
  if (!job.receipt) throw new Error('The job has no receipt');
  const { providerMessageId, acknowledgedAt, message: sent } = job.receipt;
  // After a power cut the database may have lost a row that this file still knows.
  let message = (await repository.messageOfAnyOwner(sent.id)) ?? (await ensureMessage(queue, job, 'sending'));
  // A channel can take a message and refuse it a moment later.
  const isRefused = message.status === 'failed' && message.providerMessageId === providerMessageId;
  if (!confirmedSend(message) && !isRefused) {
    const status = providerMessageId ? 'accepted' : 'sent';
    message = await repository.updateUnconfirmedMessageStatus(
      message.id,
      status,
      providerMessageId,
      acknowledgedAt,
    );
  }
  await repository.recordMessageFollowup(message.id);
  message = await runSteps(queue, job, message);
  noteInHistory(queue, job);
  if (isRefused) {
    // The customer has nothing, and a new attempt counts anew.
    Object.assign(job, { receipt: undefined, recordedAt: undefined, stepsDone: undefined });
    await parkRefused(queue, job, message);
  } else await dropFromFile(queue, job);
  // The channel may have reported on it meanwhile, and pages show what an event carries.
  const current = await repository.messageOfAnyOwner(message.id);
  if (current) publish('message.status.changed', message.accountId, current);
  return message;
}

async function runSteps(queue: QueueState, job: SendJob, message: Message): Promise<Message> {
  const { afterSend = [], logger } = queue.needs;
  if (job.canResend === false) return message;
  let current = message;
  for (const step of afterSend.slice(job.stepsDone ?? 0)) {
    try {
      current = await step(job, current);
    } catch (error) {
      if (!(error instanceof DomainError) || error.httpStatus >= 500) throw error;
      logger.warn(
        { event: 'after_send_refused', messageId: message.id, code: error.code },
        'after-send step refused',
      );
    }
    job.stepsDone = (job.stepsDone ?? 0) + 1;
  }
  return current;
}

function noteInHistory(queue: QueueState, job: SendJob): void {
  if (job.recordedAt !== undefined) return;
  const { accountId, conversationId } = job.command;
  const time = queue.clock.now();
  job.recordedAt = time;
  queue.history.push({ owner: job.owner, accountId, conversationId, time, template: textFingerprint(job) });
}

async function dropFromFile(queue: QueueState, job: SendJob): Promise<void> {
  queue.settling.add(job);
  queue.remove(job);
  try {
    await queue.save();
  } catch (error) {
    queue.jobs.push(job);
    throw error;
  } finally {
    queue.settling.delete(job);
  }
}
