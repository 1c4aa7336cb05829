import { correctedNumber, personKey } from '../../../shared/contacts/chat-address.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { SendCommand } from '../../providers/channel-provider.ts';
import type { QueueState } from './queue-state.ts';
import type { SendJob } from './send-job.ts';

// A message may wait for days. Meanwhile its account can be linked to another phone, and a mistyped number be corrected.

/** The numbers of the account and of the customer, as they are when the user asks for a send. */
export async function presentNumbers(
  { needs: { repository } }: QueueState,
  { accountId, conversationId }: SendCommand,
): Promise<NonNullable<SendJob['numbers']>> {
  const account = await repository.accountOfAnyOwner(accountId);
  const chat = await repository.conversationOfAnyOwner(conversationId);
  const contact = chat && (await repository.contactOfAnyOwner(chat.contactId));
  return { own: account?.phone ?? '', customer: contact?.phone ?? '' };
}

/** Refuses a message whose turn has come when it would leave from another phone, or to a number that was corrected. */
export async function requireSameNumbers(queue: QueueState, { command, numbers }: SendJob): Promise<void> {
  if (!numbers) return;
  const { own, customer } = await presentNumbers(queue, command);
  // One that is not known says nothing.
  if (numbers.own && own && personKey(numbers.own) !== personKey(own)) {
    throw new DomainError('SEND_FAILED', 422, '账号已换成另一个号码，请核对后重试');
  }
  if (numbers.customer !== customer) await requirePresentNumber(queue, command);
}

/**
 * Refuses a chat that was deleted, and one with a number that was corrected since and from which nobody ever wrote: it may be a
 * stranger's.
 */
export async function requirePresentNumber(
  { needs: { repository } }: QueueState,
  { conversationId }: SendCommand,
): Promise<void> {
  const chat = await repository.conversationOfAnyOwner(conversationId);
  if (!chat) throw new DomainError('SEND_TARGET', 404, '账号或会话不存在');
  const contact = await repository.contactOfAnyOwner(chat.contactId);
  const former = contact && correctedNumber(chat, contact.phone);
  if (!former) return;
  const message = `这条消息是发往 ${former} 的，客户的号码已改为 ${contact.phone}。请在新号码的会话中重新发送`;
  throw new DomainError('WHATSAPP_ADDRESS_MISSING', 422, message);
}
