import { isDeepStrictEqual } from 'node:util';
import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend } from '../../../shared/messages/send-state.ts';
import type { Message } from '../../../shared/types.ts';
import { clientMessageConflict } from '../../db/messages/outgoing-messages.ts';
import type { OutgoingSend } from '../../providers/channel-provider.ts';
import { requireAddress } from '../../providers/send-once.ts';
import { recordingText } from '../../providers/send-outcome.ts';
import { failClosed } from './accounting.ts';
import { announceWait, pacingWait } from './pacing.ts';
import { presentNumbers } from './present-numbers.ts';
import type { QueueState } from './queue-state.ts';
import { inDoubt, sendingPaused, withdrawn } from './refusals.ts';
import { jobId, type SendJob } from './send-job.ts';

/** An object around the promise: a chain would wait for a bare one, and every send until the one before it has left. */
interface Admission {
  outcome: Message | Promise<Message>;
}

/** Takes a send into the queue, and gives the message once it has left and is accounted. */
export async function admit(queue: QueueState, send: OutgoingSend): Promise<Message> {
  const { outcome } = await queue.actions.run('queue', () => enqueue(queue, send));
  return outcome;
}

async function enqueue(queue: QueueState, send: OutgoingSend): Promise<Admission> {
  const { accountId, conversationId, clientMessageId } = send.command;
  if (queue.isClosing) throw sendingPaused();
  if (queue.removedAccounts.has(accountId)) {
    throw new DomainError('ACCOUNT_REMOVING', 409, '账号正在删除，无法发送');
  }
  const id = jobId(send.command);
  if (queue.withdrawn.has(id)) throw withdrawn();
  const earlier = queue.find(id);
  if (earlier && earlier.command.conversationId !== conversationId) throw clientMessageConflict();
  const callers = queue.callers.get(id);
  if (callers) return { outcome: callers.promise };
  refuseRepeat(earlier);

  const { repository, documents } = queue.needs;
  const stored = await repository.findMessageByIdempotency(accountId, null, clientMessageId);
  if (stored && stored.conversationId !== conversationId) throw clientMessageConflict();
  if (stored && confirmedSend(stored)) return { outcome: stored };
  const running = queue.find(id);
  if (running?.state === 'sending') {
    // The user has sent it again from the queue, and nobody waits for that yet.
    refuseRepeat(running);
    return { outcome: queue.expect(running).promise };
  }
  if (stored && stored.status !== 'queued') {
    throw stored.status === 'failed' && !stored.providerMessageId ? alreadyFailed() : inDoubt();
  }
  const account = await repository.accountOfAnyOwner(accountId);
  const conversation = await repository.conversationOfAnyOwner(conversationId);
  if (!account || conversation?.accountId !== accountId) {
    throw new DomainError('SEND_TARGET', 404, '账号或会话不存在');
  }
  await requireAddress(repository, conversation);
  const owner = account.ownerUserId ?? '';
  const numbers = await presentNumbers(queue, send.command);
  const document = await documents?.dispatchFor(owner, accountId, conversationId, clientMessageId);

  // A job from before a restart may have moved on meanwhile. From here on nothing waits.
  let job = queue.find(id);
  refuseRepeat(job);
  if (!job) {
    const createdAt = new Date(queue.clock.now()).toISOString();
    job = { ...send, id, owner, createdAt, numbers, state: 'queued', ...(document && { document }) };
    queue.jobs.push(job);
  } else if (!isDeepStrictEqual(job.document, document)) {
    throw new DomainError('DOCUMENT_DISPATCH_BLOCKED', 409, '旧发送任务不可复用，请先核查');
  }
  const { promise: outcome } = queue.expect(job);
  queue.admitting.set(id, finishAdmission(queue, job));
  return { outcome };
}

function refuseRepeat(job: SendJob | undefined): void {
  if (job?.receipt) throw new DomainError('SENT_BUT_NOT_RECORDED', 503, recordingText);
  if (job?.state === 'unknown') throw inDoubt();
  if (job?.state === 'failed') throw alreadyFailed();
}

/** Beside the chain, so that the sends behind this one share its write of the file. Never fails. */
async function finishAdmission(queue: QueueState, job: SendJob): Promise<void> {
  const { accountId } = job.command;
  try {
    await queue.file.storeAttachment(job);
    await queue.save();
    const waitMs = await pacingWait(queue, job);
    const hasCompany = queue.jobs.some((other) => other !== job && other.command.accountId === accountId);
    if (waitMs > 0 || hasCompany) announceWait(queue, job, waitMs);
  } catch (error) {
    await failClosed(queue, job, error as Error);
  }
  queue.admitting.delete(job.id);
  queue.passes.wake();
}

function alreadyFailed(): DomainError {
  return new DomainError('MESSAGE_ALREADY_FAILED', 409, '发送失败，可从顶部队列重试');
}
