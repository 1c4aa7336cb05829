import { setImmediate } from 'node:timers/promises';
import { isLidUser, jidNormalizedUser, proto, type WAMessage } from 'baileys';
import { languageOfMessage } from '../../../shared/translation/detect-language.ts';
import type { Contact, Conversation, Message } from '../../../shared/types.ts';
import { noteWrittenAt } from '../../db/chat-time.ts';
import { addToCrm } from '../receive-message.ts';
import { forgetAbsent, withKnownSender } from './absent-messages.ts';
import {
  noteNumber,
  phoneFromJid,
  rememberPhoneMapping,
  resolvePhoneJid,
  shouldIgnoreJid,
} from './addresses.ts';
import { knownContact, ownName, queuePictures, writeContacts } from './contacts.ts';
import { keepSecret, openCorrection } from './corrections.ts';
import { dropCopy, type KeptMessage, keepCopy, messageCopyId } from './kept-copies.ts';
import { queueDownload } from './media.ts';
import { deliveryStatus, mediaFromMessage, occurredAt } from './message-content.ts';
import { textFromMessage, withdrawnId } from './message-text.ts';
import { noteDelivery } from './outgoing.ts';
import type { Session } from './sessions.ts';
import { noteWithdrawn } from './withdrawals.ts';

export const unfinishedText = '入站消息处理未完成，请检查本地存储；可读取的恢复任务将自动重试';

/** What messages of one chat share while they are stored together. */
interface Chat {
  contact: Contact;
  conversation: Conversation;
  isInCrm: boolean;
}
export type OpenChats = Map<string, Chat>;

interface StoredMessage {
  message: Message;
  isNew: boolean;
  historical: boolean;
}

/** Whether such a message changes what we show: no groups, no reactions, hardly any protocol. */
export function isShown(item: WAMessage): boolean {
  const { key, message } = item;
  return (
    Boolean(key.id && key.remoteJid) &&
    !shouldIgnoreJid(key.remoteJid ?? '') &&
    (textFromMessage(message) !== null || withdrawnId(item) !== undefined)
  );
}

/** Takes what WhatsApp delivers. It is confirmed already, so all of it is kept before the first is handled. */
export function receiveMessages(session: Session, items: WAMessage[], historical: boolean): Promise<void> {
  const messages = items
    .filter(isShown)
    .map((item) => ({ item: withKnownSender(session, item), historical }));
  const kept = Promise.all(
    messages.map(async (message) => {
      const copyId = messageCopyId(message.item);
      if (session.keptMessages.has(copyId)) return;
      await keepCopy(session, 'inbound-replay', copyId, message).catch(() => {
        session.unkeptMessages.add(message);
      });
    }),
  );
  return session.shared.arrivals.run(session.id, async () => {
    await kept;
    await handleKeptMessages(session, messages);
  });
}

/** Stores messages of which copies lie with the login, and drops the copies then. */
export async function handleKeptMessages(
  session: Session,
  messages: KeptMessage[],
): Promise<StoredMessage[]> {
  const chats: OpenChats = new Map();
  const all: StoredMessage[] = [];
  for (const message of messages) {
    // The next start takes up the rest.
    if (session.shared.isClosing) break;
    const { isDone, stored } = await handleMessage(session, message, chats);
    if (!isDone) continue;
    if (stored) all.push(stored);
    session.unkeptMessages.delete(message);
    await forgetAbsent(session, message.item).catch(() => {});
    // Without it, a correction says that it is to be read on the phone.
    await keepSecret(session, message.item).catch(() => {});
    const copyId = messageCopyId(message.item);
    session.keptMessages.delete(copyId);
    // A copy that stays is handled again one day, and finds its message stored.
    await dropCopy(session, 'inbound-replay', copyId).catch(() => {});
  }
  return all;
}

/** Stores a message of a history set, and keeps a copy only of one that could not be stored. */
export async function handleHistoryMessage(
  session: Session,
  message: KeptMessage,
  chats: OpenChats,
): Promise<StoredMessage | null> {
  const fromHistory = { ...message, isFromHistory: true };
  const { isDone, stored } = await handleMessage(session, fromHistory, chats);
  if (!isDone) {
    await keepCopy(session, 'inbound-replay', messageCopyId(message.item), fromHistory);
  }
  return stored;
}

/** One message of an account after the other. Never fails: what could not be done is noted for another try. */
async function handleMessage(
  session: Session,
  message: KeptMessage,
  chats: OpenChats,
): Promise<{ isDone: boolean; stored: StoredMessage | null }> {
  // The embedded database answers without a pause: thousands of messages would keep every request waiting.
  await setImmediate();
  const copyId = messageCopyId(message.item);
  const { remoteJid, remoteJidAlt } = message.item.key;
  try {
    rememberPhoneMapping(session, remoteJid, remoteJidAlt);
    rememberPhoneMapping(session, remoteJidAlt, remoteJid);
    const hidden = remoteJid && isLidUser(remoteJid) ? jidNormalizedUser(remoteJid) : null;
    const known = await resolvePhoneJid(session, remoteJidAlt, remoteJid);
    if (!known && hidden && message.isFromHistory && session.isHistoryComing) {
      session.waitingMessages.set(copyId, hidden);
      session.failedMessages.delete(copyId);
      return { isDone: false, stored: null };
    }
    const jid = known ?? hidden;
    const stored = await session.shared.inbound.run(session.id, async () =>
      jid ? storeMessage(session, message, jid, chats) : null,
    );
    session.waitingMessages.delete(copyId);
    session.failedMessages.delete(copyId);
    return { isDone: true, stored };
  } catch {
    session.failedMessages.add(copyId);
    session.report('messages.upsert', new Error(unfinishedText));
    return { isDone: false, stored: null };
  }
}

async function storeMessage(
  session: Session,
  { item: received, historical }: KeptMessage,
  jid: string,
  chats: OpenChats,
): Promise<StoredMessage | null> {
  const { repository, publish, translateIncoming } = session.needs;
  const withdrawn = withdrawnId(received);
  if (withdrawn) {
    await noteWithdrawn(session, withdrawn);
    return null;
  }
  const item = await openCorrection(session, received);
  const content = textFromMessage(item.message);
  const id = item.key.id ?? '';
  if (!content || !id) return null;
  const isOwn = item.key.fromMe === true;
  const chat = chats.get(jid) ?? (await openChat(session, item, jid, historical));
  chats.set(jid, chat);

  const earlier = await repository.findMessageByIdempotency(session.id, id);
  // Senders choose the ids. Under that of a message of ours, a customer could put another file in its place.
  if (earlier && (earlier.direction === 'outbound') !== isOwn) return null;
  const attachment = mediaFromMessage(item.message, id);
  const writtenAt = occurredAt(item.messageTimestamp);
  let message = await repository.createMessage({
    ...content,
    accountId: session.id,
    conversationId: chat.conversation.id,
    providerMessageId: id,
    direction: isOwn ? 'outbound' : 'inbound',
    status: isOwn ? deliveryStatus(item) : 'delivered',
    sourceLanguage: languageOfMessage(content),
    occurredAt: historical ? writtenAt : noteWrittenAt(writtenAt),
    media: attachment,
    historical,
  });
  if (attachment && !message.media && !message.revokedAt) {
    message = await repository.updateMessageMediaMetadata(message.id, attachment);
  }
  if (!earlier) {
    publish(isOwn ? 'message.accepted' : 'message.received', session.id, message);
    if (!historical) publish('message.live', session.id, message);
  } else if (isOwn && item.status !== proto.WebMessageInfo.Status.PENDING) {
    // The echo of a sent message also says whether WhatsApp refused it. A pending one comes from the library itself.
    session.run('messages.update', () => noteDelivery(session, id, item));
  }

  const isOurSend = isOwn && message.clientMessageId !== null;
  if (attachment && !message.media?.available && !message.revokedAt) {
    if (!isOurSend || session.recovering.delete(id)) queueDownload(session, item, message, attachment);
  }
  if (!earlier && !historical && translateIncoming) {
    // An account that is logged out or removed does not wait for a model.
    translateIncoming(message).catch(() => {
      session.report('translation.processIncoming', new Error('Automatic translation failed'));
    });
  }
  if (!isOwn && !chat.isInCrm) {
    chat.isInCrm = true;
    const account = await repository.accountOfAnyOwner(session.id);
    if (account) await addToCrm(session.needs, account, chat.contact);
  }
  return { message, isNew: !earlier, historical };
}

async function openChat(
  session: Session,
  { key, pushName }: WAMessage,
  jid: string,
  historical: boolean,
): Promise<Chat> {
  const { repository } = session.needs;
  const phone = phoneFromJid(jid);
  if (!phone) session.hiddenPeople.add(jid);
  // On a message of our own it is our name.
  const notify = key.fromMe ? undefined : (pushName ?? undefined);
  const contact = await writeContacts(session, async () => {
    const hidden = [key.remoteJid, key.remoteJidAlt].find((one) => one && isLidUser(one));
    await noteNumber(session, hidden, jid);
    const known = await knownContact(session, jid);
    return repository.upsertContact({
      accountId: session.id,
      providerContactId: jid,
      displayName: ownName(known, { notify }),
      // An old message may hold an old name.
      profileName: historical && known?.profileName ? undefined : notify,
      phone,
      source: 'whatsapp_web',
      origin: known?.origin ?? (historical || key.fromMe ? 'whatsapp_sync' : 'inbound_message'),
    });
  });
  queuePictures(session, [jid]);
  const conversation = await repository.upsertConversation({
    accountId: session.id,
    contactId: contact.id,
    providerConversationId: jid,
  });
  return { contact, conversation, isInCrm: contact.crmContactId !== null };
}
