import { randomBytes } from 'node:crypto';
import { type AnyMessageContent, proto, type WAMessage } from 'baileys';
import { newChatLock, newChatsLocked, strangerRefused } from '../../../shared/accounts/new-chat-lock.ts';
import { isHiddenAddress, phoneForms, phoneOfAddress } from '../../../shared/contacts/chat-address.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { sendStateText } from '../../../shared/messages/send-state.ts';
import { detectLanguage } from '../../../shared/translation/detect-language.ts';
import type { Conversation, Message } from '../../../shared/types.ts';
import { whatsAppMessageId } from '../../db/messages/send-receipts.ts';
import type { MediaCommand, MessageContent, SendCommand, TextCommand } from '../channel-provider.ts';
import { notConnected, requireAddress, sendOnce, targetConversation } from '../send-once.ts';
import { noteReport } from '../send-outcome.ts';
import { resolveContactAddress } from './contacts.ts';
import { type WhatsAppSocket, whatsAppLibrary } from './library.ts';
import { deliveryStatus } from './message-content.ts';
import { askForNewChatLock } from './new-chat-lock.ts';
import { addressesOf, deliver, isWrongAddress } from './outgoing-addresses.ts';
import { keepSentMessage } from './sent-messages.ts';
import type { Session } from './sessions.ts';
import { markWithdrawn } from './withdrawals.ts';

/** WhatsApp's refusal of what it takes for a first message to a stranger. */
const TAKEN_FOR_STRANGER = '463';

export function sendMessage(session: Session, command: TextCommand): Promise<Message> {
  const { body } = command;
  const content = { body, sourceLanguage: detectLanguage(body) };
  // Without a preview: the server must not fetch every address that somebody writes about.
  return send(session, command, content, { text: body, linkPreview: null });
}

export function sendMedia(session: Session, command: MediaCommand): Promise<Message> {
  const { kind, fileName, mimeType, buffer, caption } = command;
  const content = {
    messageType: kind,
    body: caption || fileName,
    sourceLanguage: caption ? detectLanguage(caption) : null,
    media: { fileName, mimeType, sizeBytes: buffer.length },
  };
  return send(session, command, content, mediaContent(command));
}

function mediaContent({ kind, fileName, mimeType, buffer, caption }: MediaCommand): AnyMessageContent {
  const text = caption ? { caption } : {};
  switch (kind) {
    case 'image':
      return { image: buffer, mimetype: mimeType, ...text };
    case 'video':
      return { video: buffer, mimetype: mimeType, ...text };
    case 'file':
      return { document: buffer, mimetype: mimeType, fileName, ...text };
  }
}

async function send(
  session: Session,
  command: SendCommand,
  content: MessageContent,
  libraryContent: AnyMessageContent,
): Promise<Message> {
  const { needs, shared, onlineSocket: socket } = session;
  if (!socket) throw notConnected();
  const conversation = await targetConversation(needs.repository, command);
  await requireOpenChat(session, conversation);
  const address = await knownAddress(session, conversation);
  const messageId = whatsAppMessageId(command);
  return sendOnce({
    services: needs,
    running: shared.sends,
    command,
    check: async () => ({ ...content, providerMessageId: messageId }),
    prepare: async () => {
      const options = { clock: shared.clock, sizeBytes: content.media?.sizeBytes };
      const composed = whatsAppLibrary.compose(socket, libraryContent, options);
      const [addresses, message] = await Promise.all([addressesOf(session, socket, address), composed]).catch(
        () => {
          throw sendFailed();
        },
      );
      if (content.media) await keepSentMessage(session, messageId, message);
      return async () => {
        // A file may take so long that the account has another connection by now.
        const { onlineSocket: line } = session;
        if (!line) throw notConnected();
        const answer = await deliver(session, line, addresses, { messageId, messageAt: () => message });
        if (answer.kind === 'refused') throw await refusal(session, line, answer.code);
        return answer.kind === 'taken' ? messageId : undefined;
      };
    },
  });
}

/** Refuses a first message while WhatsApp has the account locked for them: each would make the lock longer. */
export async function requireOpenChat(
  { id, needs }: Session,
  conversation: Pick<Conversation, 'lastInboundAt'>,
): Promise<void> {
  const account = await needs.repository.accountOfAnyOwner(id);
  if (account && newChatLock(account, conversation)) throw newChatsLocked();
}

async function refusal(session: Session, socket: WhatsAppSocket, code: string): Promise<DomainError> {
  if (code !== TAKEN_FOR_STRANGER) return sendFailed();
  return (await askForNewChatLock(session, socket)) ? newChatsLocked() : strangerRefused();
}

/** Nothing is with the customer. */
function sendFailed(): DomainError {
  return new DomainError('SEND_FAILED', 422, sendStateText('failed'));
}

/**
 * WhatsApp is asked again until it is certain that the customer is at the chat's address. That may have been made of a typed number
 * while the account was offline, or in earlier times; and in some countries, people dial a number in another form.
 */
async function knownAddress(
  session: Session,
  { contactId, providerConversationId: address, lastInboundAt }: Conversation,
): Promise<string> {
  if (lastInboundAt || isHiddenAddress(address)) return address;
  const phone = phoneOfAddress(address);
  const contact = await session.needs.repository.contactOfAnyOwner(contactId);
  const isTold = contact?.providerContactId === address;
  if (isTold && phoneForms(phone).length === 1) return address;
  const found = await resolveContactAddress(session, phone).catch((error) => {
    if (error instanceof DomainError && !isTold) throw error;
    return address;
  });
  if (!found && !isTold) {
    const message = '这个号码没有注册 WhatsApp，请核对国家区号和号码';
    throw new DomainError('WHATSAPP_NUMBER_UNKNOWN', 422, message);
  }
  return found ?? address;
}

/** Takes a message back from the customer's phone. */
export async function revokeMessage(session: Session, messageId: string): Promise<Message> {
  const { repository } = session.needs;
  if (!session.onlineSocket) throw notConnected();
  const sent = await restingMessage(session, messageId);
  const socket = session.onlineSocket;
  if (!socket) throw notConnected();
  const conversation = sent && (await repository.conversationOfAnyOwner(sent.conversationId));
  if (sent?.accountId !== session.id || conversation?.accountId !== session.id) {
    throw new Error('Message not found');
  }
  const { providerMessageId: id, direction, status, revokedAt, imported } = sent;
  // WhatsApp does not know the ids of imported messages: the customer would keep what we show as withdrawn.
  if (direction !== 'outbound' || !id || imported || status === 'failed') {
    throw new DomainError('MESSAGE_NOT_REVOCABLE', 409, 'Only sent messages can be revoked');
  }
  if (revokedAt) return sent;
  await requireAddress(repository, conversation);
  const addresses = await addressesOf(session, socket, conversation.providerConversationId);
  const messageAt = (remoteJid: string) => ({
    protocolMessage: {
      type: proto.Message.ProtocolMessage.Type.REVOKE,
      key: { remoteJid, fromMe: true, id },
    },
  });
  const withdrawalId = randomBytes(16).toString('hex').toUpperCase();
  await keepSentMessage(session, withdrawalId, messageAt(addresses[0]));
  const answer = await deliver(session, socket, addresses, { messageId: withdrawalId, messageAt });
  // The customer may still have the message.
  if (answer.kind !== 'taken') throw new Error('WhatsApp gave no answer');
  return markWithdrawn(session, sent);
}

/**
 * The message once it is not on its way any more: it would reach the customer behind its own withdrawal. A file may take minutes, and one
 * that the user has sent again may wait for its turn; what is in doubt, the queue leaves alone.
 */
async function restingMessage({ id, needs, shared }: Session, messageId: string): Promise<Message | null> {
  const { repository } = needs;
  const message = await repository.messageOfAnyOwner(messageId);
  if (message?.accountId !== id) return null;
  if (message.status === 'queued') await repository.updateUnconfirmedMessageStatus(messageId, 'unknown');
  await shared.sends.get(`${id}:${message.clientMessageId}`)?.catch(() => {});
  return repository.messageOfAnyOwner(messageId);
}

/** Moves a message up by what WhatsApp says of its delivery. */
export async function noteDelivery(
  session: Session,
  id: string,
  update: Pick<Partial<WAMessage>, 'status' | 'messageStubParameters'>,
): Promise<void> {
  // Refused at one address of the customer, it may be with them by the other. Only the send itself knows of both.
  if (isWrongAddress(update.messageStubParameters?.[0])) return;
  const status = deliveryStatus(update);
  // The customer's phone has it. WhatsApp has refused to repeat it for another device.
  if (status === 'failed' && session.askedAgain.has(id)) return;
  const { repository } = session.needs;
  const find = () => repository.findMessageByIdempotency(session.id, id);
  // One that was written on the phone may still be on its way into the database.
  const stored = (await find()) ?? (await session.shared.arrivals.settled(session.id).then(find));
  if (!stored) return;
  // WhatsApp can be quicker than our own note that the message has left, which must not come last.
  await session.shared.sends.get(`${session.id}:${stored.clientMessageId}`)?.catch(() => {});
  await noteReport(session.needs, stored, status);
}
