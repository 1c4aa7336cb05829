import { formerAddress, readOnlyNote } from '../../shared/conversations/read-only-chat.ts';
import { DomainError } from '../../shared/domain-error.ts';
import type { Conversation, Message } from '../../shared/types.ts';
import type { Repository } from '../db/repository.ts';
import type { MessageContent, SendCommand } from './channel-provider.ts';
import type { ChannelServices } from './channel-services.ts';
import { alreadySent, markUncertain, noteOutcome, recordProviderSuccess } from './send-outcome.ts';

/** Nothing has left then, so the user can simply send again. */
export function notConnected(): DomainError {
  return new DomainError('ACCOUNT_NOT_CONNECTED', 409, 'Selected account is not connected');
}

export async function targetConversation(
  repository: Pick<Repository, 'conversationOfAnyOwner' | 'isAddressOfAnother'>,
  { accountId, conversationId }: SendCommand,
): Promise<Conversation> {
  const conversation = await repository.conversationOfAnyOwner(conversationId);
  if (conversation?.accountId !== accountId) {
    const message = 'Account and conversation do not match';
    throw new DomainError('ACCOUNT_CONVERSATION_MISMATCH', 409, message);
  }
  await requireAddress(repository, conversation);
  return conversation;
}

/** Asked before anything is done at a chat's address: nothing may reach whoever has the contact's earlier number now. */
export async function requireAddress(
  repository: Pick<Repository, 'isAddressOfAnother'>,
  conversation: Conversation,
): Promise<void> {
  const isOthers = await repository.isAddressOfAnother(conversation);
  const note = readOnlyNote(isOthers ? { providerConversationId: formerAddress } : conversation);
  if (note) throw new DomainError('WHATSAPP_ADDRESS_MISSING', 422, note);
}

interface SendSteps {
  services: ChannelServices;
  /** The provider's sends under way, kept here by account and client message id. */
  running: Map<string, Promise<Message>>;
  command: SendCommand;
  /** Refuses what cannot be sent, while nothing is stored yet; gives the message's content. */
  check: () => Promise<MessageContent>;
  /**
   * Does what has to come before the request, such as an upload, and gives the request itself. That one starts at
   * once when it is called and answers with the channel's id. A `DomainError` below 500 says that nothing left.
   */
  prepare: (message: Message) => Promise<() => Promise<string | null | undefined>>;
}

/** The order of one send on every real channel, in which no failure leads to a second message. */
export function sendOnce(steps: SendSteps): Promise<Message> {
  const { running, command } = steps;
  const key = `${command.accountId}:${command.clientMessageId}`;
  const earlier = running.get(key);
  if (earlier) return earlier;
  const send = attempt(steps).finally(() => running.delete(key));
  running.set(key, send);
  return send;
}

async function attempt(steps: SendSteps): Promise<Message> {
  const { services, command, check, prepare } = steps;
  const { repository, publish } = services;
  const { accountId, conversationId, clientMessageId } = command;
  const earlier = await repository.findMessageByIdempotency(accountId, null, clientMessageId);
  const sent = alreadySent(earlier);
  if (sent) return sent;

  const message = await repository.claimSend({
    ...(await check()),
    accountId,
    conversationId,
    clientMessageId,
    direction: 'outbound',
  });
  // Another server was faster: what has become of it since is the answer here, too.
  if (!message) return attempt(steps);
  publish('message.accepted', accountId, message);

  const request = await prepare(message).catch((error) => failSend(services, message, error));
  try {
    const fence = await command.prepareReceptionSend?.();
    fence?.();
  } catch (error) {
    publish('message.status.changed', accountId, await repository.rejectUnsentReceptionMessage(message.id));
    throw error;
  }
  // Nothing may wait between the fence and this call: a person could take over meanwhile.
  const providerMessageId = await request().catch((error) => failSend(services, message, error));
  if (!providerMessageId) return markUncertain(services, message);
  return recordProviderSuccess(services, command, message, providerMessageId);
}

async function failSend(services: ChannelServices, message: Message, error: unknown): Promise<never> {
  if (!(error instanceof DomainError)) return markUncertain(services, message);
  await noteOutcome(services, message, error.httpStatus < 500 ? 'failed' : 'unknown');
  throw error;
}
