import { newChatsLocked } from '../../../shared/accounts/new-chat-lock.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend } from '../../../shared/messages/send-state.ts';
import { hasReceipt } from '../../db/messages/send-receipts.ts';
import { acknowledge, ensureMessage, park } from './accounting.ts';
import { lockedUntil } from './new-chat-lock.ts';
import { presentNumbers, requirePresentNumber } from './present-numbers.ts';
import type { QueueState } from './queue-state.ts';
import { attachmentLost, documentText, inDoubt, notFound, sendingPaused } from './refusals.ts';
import { isReceptionReply, jobId, receiptOf, type SendJob } from './send-job.ts';

/** `retry` and `dismiss` are for what certainly did not leave; a message in doubt takes `resend` or `mark-sent`. */
export type RetainedAction = 'retry' | 'resend' | 'mark-sent' | 'dismiss';

/** The user's decision on a retained job. What comes of it shows in the chat and in the status. */
export async function retry(
  queue: QueueState,
  owner: string,
  id: string,
  action: RetainedAction,
): Promise<{ ok: true }> {
  if (queue.isClosing) throw sendingPaused();
  const job = queue.retained.find((retained) => retained.id === id && retained.owner === owner);
  if (!job) throw notFound();
  if (action === 'dismiss') return dismiss(queue, job);
  const { accountId } = job.command;
  if (isReceptionReply(job.command) && action !== 'mark-sent') {
    const message = '自动回复不可直接重发；请核对聊天并恢复此客户接待，等待新来信';
    throw new DomainError('RECEPTION_RETRY_BLOCKED', 409, message);
  }
  // Without a request of its own it would be held back, and what certainly did not leave would be in doubt.
  if (job.document && action !== 'mark-sent') {
    throw new DomainError('DOCUMENT_DISPATCH_BLOCKED', 409, documentText(job.state));
  }
  if (queue.removedAccounts.has(accountId)) {
    throw new DomainError('ACCOUNT_REMOVING', 409, '账号正在删除，无法重试发送');
  }
  if (action === 'retry' && job.state === 'unknown') throw inDoubt();

  const { repository } = queue.needs;
  const account = await repository.getAccount(owner, accountId);
  if (!account) throw notFound();
  const message = await ensureMessage(queue, job, job.state);
  if (action === 'retry' && message.status === 'unknown') {
    await park(queue, job, 'unknown');
    throw inDoubt();
  }
  // The channel may confirm the message while the user decides.
  if (action === 'mark-sent' || confirmedSend(message) || job.receipt) {
    const sent = await repository.updateUnconfirmedMessageStatus(message.id, 'sent');
    acknowledge(queue, job, receiptOf(sent, queue.clock.now()));
    queue.passes.wake();
    await queue.save();
    return { ok: true };
  }
  if (job.canResend === false) throw new DomainError('ATTACHMENT_NOT_RETAINED', 409, attachmentLost);
  if (account.status !== 'connected') throw new DomainError('ACCOUNT_OFFLINE', 409, '请先连接账号');
  if (await lockedUntil(queue, job, account)) throw newChatsLocked();
  // The notice names the customer only.
  await requirePresentNumber(queue, job.command);
  await sendAgain(queue, job, message.id);
  return { ok: true };
}

/** The job stays: forgotten, the next start would find its row and tell of it anew. */
async function dismiss(queue: QueueState, job: SendJob): Promise<{ ok: true }> {
  if (job.state !== 'failed') throw inDoubt();
  job.isDismissed = true;
  try {
    await queue.save();
  } catch (error) {
    job.isDismissed = false;
    throw error;
  }
  return { ok: true };
}

/** The file takes the job back before the row says that it waits: a row without a job would wait for ever. */
async function sendAgain(queue: QueueState, job: SendJob, messageId: string): Promise<void> {
  const earlier = job.state === 'failed' ? 'failed' : 'unknown';
  job.numbers = await presentNumbers(queue, job.command);
  const written = Promise.withResolvers<void>();
  // Until then no pass may take it up.
  queue.admitting.set(job.id, written.promise);
  try {
    job.state = 'queued';
    job.wasInDoubt ||= earlier === 'unknown';
    job.isDismissed = false;
    // It told of the attempt before.
    job.reason = undefined;
    queue.activate(job);
    await queue.save();
    const decided = await queue.needs.repository.updateUnconfirmedMessageStatus(messageId, 'queued');
    // It may wait for long, and other windows show it as failed.
    queue.needs.publish('message.status.changed', decided.accountId, decided);
    if (confirmedSend(decided)) acknowledge(queue, job, receiptOf(decided, queue.clock.now()));
  } catch (error) {
    await park(queue, job, earlier);
    throw error;
  } finally {
    queue.admitting.delete(job.id);
    written.resolve();
    queue.passes.wake();
  }
}

/** Frees a trade document for a new send, after the user has seen that it is not in the chat. */
export async function releaseVerifiedNotSent(
  queue: QueueState,
  owner: string,
  accountId: string,
  clientMessageId: string,
): Promise<void> {
  const id = jobId({ accountId, clientMessageId });
  const isActive = [...queue.jobs, ...queue.settling].some((job) => job.id === id);
  if (queue.isClosing || isActive || queue.callers.has(id)) {
    throw new DomainError('DOCUMENT_SENDING', 409, '发送仍在处理中，请稍后核查');
  }
  const { repository } = queue.needs;
  if (!(await repository.getAccount(owner, accountId))) throw notFound();
  const job = queue.retained.find((retained) => retained.id === id && retained.owner === owner);
  const message = await repository.findMessageByIdempotency(accountId, null, clientMessageId);
  if (job?.receipt || (message && hasReceipt(message))) {
    throw receiptExists('已有渠道回执，请保留发送记录并核查，不能标记为未发出');
  }
  if (message && !(await repository.releaseUnsentMessage(message.id))) {
    throw receiptExists('已有渠道回执，不能标记为未发出');
  }
  if (job) await forget(queue, job);
}

async function forget(queue: QueueState, job: SendJob): Promise<void> {
  queue.remove(job);
  try {
    await queue.save();
  } catch (error) {
    queue.retained.push(job);
    throw error;
  }
}

function receiptExists(message: string): DomainError {
  return new DomainError('DOCUMENT_RECEIPT_EXISTS', 409, message);
}
