import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend, mayHaveLeft, sendStateText } from '../../../shared/messages/send-state.ts';
import type { RefusalCode } from '../../../shared/refusal-code.ts';
import type { Message } from '../../../shared/types.ts';
import { chatNow } from '../../db/chat-time.ts';
import { noAddress, SentButNotRecorded, unknownText } from '../../providers/send-outcome.ts';
import { acknowledge, failClosed, park, parkRefused, startAccounting } from './accounting.ts';
import { announceWait, pacingWait } from './pacing.ts';
import { requireSameNumbers } from './present-numbers.ts';
import type { QueueState } from './queue-state.ts';
import { inDoubt } from './refusals.ts';
import { receiptOf, type SendJob } from './send-job.ts';

/** Sends a queued job, at most once. Gives the ms that are left when its turn has not come, else 0. */
export async function dispatch(queue: QueueState, job: SendJob): Promise<number> {
  if (await documentBlocked(queue, job)) {
    await failClosed(queue, job, new DomainError('DOCUMENT_DISPATCH_BLOCKED', 409, unknownText));
    return 0;
  }
  const waitMs = await pacingWait(queue, job);
  if (waitMs > 0) {
    announceWait(queue, job, waitMs);
    return waitMs;
  }
  if (mustStop(queue, job)) return 0;

  job.state = 'sending';
  // What the file does not show as sending has not been sent.
  await queue.save();
  try {
    await callChannel(queue, job);
  } catch (error) {
    await settleFailure(queue, job, error);
  }
  if (job.receipt) startAccounting(queue, job);
  return 0;
}

/** Whether the queue closes, or the job or its account is being withdrawn. */
function mustStop(queue: QueueState, job: SendJob): boolean {
  return queue.isClosing || queue.removedAccounts.has(job.command.accountId) || !queue.jobs.includes(job);
}

async function callChannel(queue: QueueState, job: SendJob): Promise<void> {
  const stored = await storedMessage(queue, job);
  if (stored && confirmedSend(stored)) return acknowledge(queue, job, receiptOf(stored, queue.clock.now()));
  if (mayHaveLeft(stored)) throw inDoubt();
  await requireSameNumbers(queue, job);

  // From here to the channel nothing waits, so that neither a stop nor a removal can slip in between.
  if (!queue.channels || mustStop(queue, job)) {
    // Nothing has left: it goes on waiting for the next start, or for a removal that comes to nothing.
    job.state = 'queued';
    return queue.save();
  }
  if (job.document) queue.needs.documents?.assertDispatchActive(job.document);
  const message = await queue.channels.send(job, {
    onReceipt: (receipt) => {
      acknowledge(queue, job, receipt);
      return queue.save();
    },
  });
  if (message.status === 'failed') throw new DomainError('SEND_FAILED', 502, sendStateText('failed'));
  if (!confirmedSend(message)) throw inDoubt(502);
  acknowledge(queue, job, receiptOf(message, queue.clock.now()));
}

/** Finds out what a failure means for the message. Only proof that nothing left lets it be sent again. */
async function settleFailure(queue: QueueState, job: SendJob, error: unknown): Promise<void> {
  const refusal = error instanceof DomainError ? error : undefined;
  if (refusal && isCalledOff(job, refusal)) return callOff(queue, job, refusal);
  if (error instanceof SentButNotRecorded) acknowledge(queue, job, error.receipt);
  if (job.receipt) {
    queue.answer(job, new SentButNotRecorded(job.receipt));
    return;
  }
  const isStranger = refusal?.code === 'STRANGER_REFUSED' || refusal?.code === 'NEW_CHATS_LOCKED';
  job.strangerAt = isStranger ? chatNow() : undefined;
  const stored = await storedMessage(queue, job).catch(() => null);
  if (stored && confirmedSend(stored)) return acknowledge(queue, job, receiptOf(stored, queue.clock.now()));

  // A document waits on its own page: in the chat there is nothing to decide.
  if (refusal && !stored && job.document && noAddress.has(refusal.code)) return callOff(queue, job, refusal);

  const isRefusal = refusal !== undefined && refusal.httpStatus < 500 && refusal.code !== 'SEND_UNKNOWN';
  const isCertain = stored?.status === 'failed' || (isRefusal && !stored?.providerMessageId);
  job.reason = undefined;
  if (isCertain && job.wasInDoubt) {
    await parkRefused(queue, job, stored);
    queue.answer(job, inDoubt());
  } else if (isCertain) {
    const isTelling = refusal && saysWhy.has(refusal.code) && refusal.message !== sendStateText('failed');
    if (isTelling) job.reason = refusal.message;
    await park(queue, job, 'failed');
    const answer = refusal?.code === 'SEND_UNKNOWN' ? undefined : refusal;
    queue.answer(job, answer ?? new DomainError('SEND_RETAINED', 502, sendStateText('failed')));
  } else {
    const { code = 'SEND_UNKNOWN', httpStatus = 502 } = refusal ?? {};
    await failClosed(queue, job, new DomainError(code, httpStatus, unknownText));
  }
}

/** Refusals whose words the user still needs when they look at the job. */
const saysWhy: ReadonlySet<string> = new Set<RefusalCode>([
  'STRANGER_REFUSED',
  'SEND_FAILED',
  'WHATSAPP_ADDRESS_MISSING',
]);

async function callOff(queue: QueueState, job: SendJob, refusal: DomainError): Promise<void> {
  job.state = 'failed';
  queue.remove(job);
  await queue.save().catch((failure) => queue.logFailure('send_queue_write_failed', failure));
  queue.answer(job, refusal);
}

/** A quotation has expired, or AI reception called its own reply off: there is nothing for the user to decide. */
function isCalledOff({ command }: SendJob, { code }: DomainError): boolean {
  if (code === 'DOCUMENT_EXPIRED') return true;
  return Boolean(command.receptionJobId) && (code === 'RECEPTION_CANCELLED' || code === 'RECEPTION_OFFLINE');
}

/** Whether the job is a trade document that nobody is sending any more. */
export async function documentBlocked(queue: QueueState, job: SendJob): Promise<boolean> {
  const { owner, document, command } = job;
  const { accountId, conversationId, clientMessageId } = command;
  const { documents } = queue.needs;
  if (!documents) return document !== undefined;
  try {
    const permit = await documents.dispatchFor(owner, accountId, conversationId, clientMessageId, document);
    return permit !== undefined && document === undefined;
  } catch (error) {
    if (error instanceof DomainError) return true;
    throw error;
  }
}

function storedMessage(queue: QueueState, { command }: SendJob): Promise<Message | null> {
  return queue.needs.repository.findMessageByIdempotency(command.accountId, null, command.clientMessageId);
}
