import { DomainError } from '../../shared/domain-error.ts';
import { confirmedSend, mayHaveLeft, sendStateText } from '../../shared/messages/send-state.ts';
import type { RefusalCode } from '../../shared/refusal-code.ts';
import type { Message, MessageStatus } from '../../shared/types.ts';
import { chatNow } from '../db/chat-time.ts';
import type { ProviderReceipt, SendHooks } from './channel-provider.ts';
import type { ChannelServices } from './channel-services.ts';

/** What the user reads of a message that may have left. */
export const unknownText = sendStateText('unknown');
/** What the user reads of a message that has left while its row does not say so yet. */
export const recordingText = '已发出但未记账，正在补记';

/** Refusals of a chat at whose address the customer isn't: nothing has left. */
export const noAddress: ReadonlySet<string> = new Set<RefusalCode>([
  'WHATSAPP_ADDRESS_MISSING',
  'WHATSAPP_NUMBER_UNKNOWN',
]);

/** The message has left; only the local records are behind. Never to be taken for a failed send. */
export class SentButNotRecorded extends DomainError {
  readonly receipt: ProviderReceipt;

  constructor(receipt: ProviderReceipt) {
    super('SENT_BUT_NOT_RECORDED', 503, recordingText);
    this.receipt = receipt;
  }
}

type Records = Pick<ChannelServices, 'repository' | 'publish'>;

/** The earlier message if it has left, null if a new attempt is safe, and a refusal if nobody can tell. */
export function alreadySent(earlier: Message | null): Message | null {
  if (confirmedSend(earlier)) return earlier;
  if (mayHaveLeft(earlier)) throw new DomainError('SEND_UNKNOWN', 409, unknownText);
  return null;
}

/** Whether the channel itself has said that the message does not reach the customer. */
export function wasRefused(message: Message | null | undefined): boolean {
  return message?.status === 'failed' && Boolean(message.providerMessageId);
}

/** Moves a sent message up by what its channel reports, and tells so. */
export async function noteReport(
  { repository, publish, onReport }: Pick<ChannelServices, 'repository' | 'publish' | 'onReport'>,
  { id, accountId }: Message,
  status: MessageStatus,
  facts: { providerOccurredAt?: string | null } = {},
): Promise<void> {
  const message = await repository.updateMessageStatusMonotonic(id, status);
  // Before pages hear of it, which ask the queue then.
  await onReport?.(message);
  publish('message.status.changed', accountId, { ...message, ...facts });
}

/** Notes the channel's answer: first where the send queue keeps it, then in the message's row. */
export async function recordProviderSuccess(
  { repository, publish }: Records,
  { onReceipt }: SendHooks,
  message: Message,
  providerMessageId: string,
): Promise<Message> {
  const receipt: ProviderReceipt = {
    message: { ...message, providerMessageId, status: 'accepted' },
    providerMessageId,
    acknowledgedAt: chatNow(),
  };
  try {
    await onReceipt?.(receipt);
    const accepted = await repository.updateMessageStatus(
      message.id,
      'accepted',
      providerMessageId,
      receipt.acknowledgedAt,
    );
    if (!accepted) throw new Error('Message not found');
    publish('message.status.changed', message.accountId, accepted);
    return accepted;
  } catch {
    throw new SentButNotRecorded(receipt);
  }
}

/** For a remote request that failed or gave no id: the message may have left. */
export async function markUncertain(records: Records, message: Message): Promise<never> {
  await noteOutcome(records, message, 'unknown');
  throw new DomainError('SEND_UNKNOWN', 502, unknownText);
}

/** As well as it can: when the database is away, the send queue's file holds the outcome. */
export async function noteOutcome(
  { repository, publish }: Records,
  message: Message,
  status: MessageStatus,
): Promise<void> {
  try {
    const changed = await repository.updateMessageStatus(message.id, status);
    if (changed) publish('message.status.changed', message.accountId, changed);
  } catch {}
}
