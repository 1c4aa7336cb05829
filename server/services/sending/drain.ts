import { confirmedSend } from '../../../shared/messages/send-state.ts';
import type { Message } from '../../../shared/types.ts';
import { wasRefused } from '../../providers/send-outcome.ts';
import { acknowledge, failClosed, parkRefused, startAccounting } from './accounting.ts';
import { dispatch } from './dispatch.ts';
import { announceWait, restOfConversation } from './pacing.ts';
import type { QueueState } from './queue-state.ts';
import { inDoubt } from './refusals.ts';
import { jobId, laneOf, receiptOf, type SendJob } from './send-job.ts';

const PASS_INTERVAL_MS = 1000;
const VERIFICATION_INTERVAL_MS = 30_000;
const MOST_DISPATCHES = 4;
/** How long the database may be away before the user hears of messages that still wait for their turn. */
const PATIENCE_MS = 10_000;

/** One pass over the queue: starts what can begin now, and asks for the next pass while anything is left. */
export async function drain(queue: QueueState): Promise<void> {
  if (queue.isClosing || !queue.channels) return;
  // Without an answer no message counts as sent, and none as not sent.
  await settleUnknown(queue).catch(() => {});
  for (const job of queue.jobs) {
    if (job.state === 'sent' && !queue.isDispatching(job)) startAccounting(queue, job);
  }
  try {
    await startDispatches(queue);
    queue.failingSince = undefined;
  } catch (error) {
    queue.logFailure('send_pass_failed', error);
    const now = queue.clock.now();
    queue.failingSince ??= now;
    if (now - queue.failingSince >= PATIENCE_MS) await answerWaiting(queue);
  }
  const isLeft = queue.jobs.length > 0 || queue.retained.some(({ state }) => state === 'unknown');
  if (isLeft) queue.passes.wake(PASS_INTERVAL_MS);
}

/** Looks whether the channel has meanwhile confirmed or refused a message in doubt. Without proof nothing changes. */
async function settleUnknown(queue: QueueState): Promise<void> {
  const jobs = queue.retained.filter(
    ({ state, command }) => state === 'unknown' && !queue.removedAccounts.has(command.accountId),
  );
  const messages = await queue.needs.repository.findSends(jobs.map(({ command }) => command));
  const stored = new Map(messages.map((message) => [jobId(message), message]));
  for (const job of jobs) {
    const message = stored.get(job.id);
    if (wasRefused(message) && job.state === 'unknown') {
      await parkRefused(queue, job, message);
      continue;
    }
    const proof = message && (await proofOf(queue, job, message));
    // The user may have decided while the channel was asked.
    if (proof && job.state === 'unknown') acknowledge(queue, job, receiptOf(proof, queue.clock.now()));
  }
}

async function proofOf(queue: QueueState, job: SendJob, message: Message): Promise<Message | null> {
  if (confirmedSend(message)) return message;
  const { accountId, providerMessageId } = message;
  const lastAt = queue.lastVerifiedAt.get(job.id) ?? Number.NEGATIVE_INFINITY;
  if (!providerMessageId || queue.clock.now() - lastAt < VERIFICATION_INTERVAL_MS) return null;
  queue.lastVerifiedAt.set(job.id, queue.clock.now());
  const found = await queue.channels?.findSent(accountId, providerMessageId).catch(() => null);
  const isProof = found?.accountId === accountId && found.providerMessageId === providerMessageId;
  return found && isProof && confirmedSend(found) ? { ...message, status: found.status } : null;
}

/** Starts the oldest unsent job of each free lane: no message overtakes another of its conversation. */
async function startDispatches(queue: QueueState): Promise<void> {
  if (queue.jobs.every(({ state }) => state === 'sent')) return;
  const accounts = await queue.needs.repository.accountsOfAllOwners();
  const online = new Set(accounts.filter(({ status }) => status === 'connected').map(({ id }) => id));
  const candidates = new Map<string, SendJob>();
  for (const job of queue.jobs) {
    const lane = laneOf(job);
    if (job.state !== 'sent' && !candidates.has(lane)) candidates.set(lane, job);
  }
  for (const [lane, job] of candidates) {
    const { accountId } = job.command;
    if (queue.dispatches.has(lane) || !online.has(accountId)) continue;
    if (queue.admitting.has(job.id) || queue.removedAccounts.has(accountId)) continue;
    const waitMs = restOfConversation(queue, job);
    if (waitMs > 0) {
      announceWait(queue, job, waitMs);
      queue.passes.wake(Math.min(waitMs, PASS_INTERVAL_MS));
    } else if (queue.dispatches.size < MOST_DISPATCHES) {
      startDispatch(queue, lane, job);
    }
  }
}

function startDispatch(queue: QueueState, lane: string, job: SendJob): void {
  const task = dispatch(queue, job)
    .catch(async (error) => {
      queue.logFailure('send_dispatch_failed', error);
      await failClosed(queue, job, inDoubt(503));
      return 0;
    })
    .then((waitMs) => {
      queue.dispatches.delete(lane);
      queue.passes.wake(Math.min(waitMs, PASS_INTERVAL_MS));
    });
  queue.dispatches.set(lane, { job, task });
}

/** Nobody is left waiting for a database that may be away for long: the user decides about these messages. */
async function answerWaiting(queue: QueueState): Promise<void> {
  const waiting = queue.jobs.filter(
    (job) =>
      job.state === 'queued' &&
      queue.callers.has(job.id) &&
      !queue.admitting.has(job.id) &&
      !queue.isDispatching(job),
  );
  await Promise.all(waiting.map((job) => failClosed(queue, job, inDoubt(503))));
}
