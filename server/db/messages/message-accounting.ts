import { confirmedSend } from '../../../shared/messages/send-state.ts';
import { cutText } from '../../../shared/text.ts';
import type { Message, MessageDirection, MessageMedia, MessageStatus } from '../../../shared/types.ts';
import { chatNow } from '../chat-time.ts';
import { isContact, recordMessageFact, recordSentFact, type SentFact } from '../crm/followup-facts.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { lockShared } from '../engine/row-locks.ts';
import { takeOverImported } from '../history/imported-copies.ts';
import { dbTime, now, toBoolean } from '../records.ts';
import { assembleMessages, type MessageRow, messageOfAnyOwner, newMessageId } from './message-rows.ts';
import { bringBackMisdated } from './misdated-sends.ts';

// The steps that every way of storing a message shares. They run in one transaction, so that a message that is there
// has also been counted.

export interface NewMessage {
  accountId: string;
  conversationId: string;
  /** The channel's id, and the sender's key: either one is stored once in an account. */
  providerMessageId?: string | null | undefined;
  clientMessageId?: string | null | undefined;
  direction: MessageDirection;
  messageType?: string | undefined;
  body: string;
  status: MessageStatus;
  sourceLanguage?: string | null | undefined;
  occurredAt?: string | undefined;
  media?: Pick<MessageMedia, 'fileName' | 'mimeType' | 'sizeBytes'> | null | undefined;
  /**
   * From a transfer of earlier chats: nothing that the user has yet to read. A crash may lose it again, so its sender
   * keeps a copy and removes that afterwards, in this database.
   */
  historical?: boolean | undefined;
}

/** A message that comes in live: it is unread, and brings its chat back to the list. */
const isArrival = ({ direction, historical }: NewMessage) => direction === 'inbound' && !historical;

/**
 * Inserts the message unless one of its keys is taken, and gives its time and the id that it has if it was inserted. Null
 * when its chat has just been removed: a message stored now would be out of sight, so its writer has to fail and start
 * again.
 */
export async function insertMessage(
  transaction: DatabaseTransaction,
  message: NewMessage,
  key: ('account_id' | 'client_message_id')[] = [],
): Promise<{ id: string; occurredAt: string } | null> {
  // The message will refer to its account, which everybody locks before a chat.
  await lockShared(transaction, 'channel_accounts', message.accountId);
  // One writer of a chat after the other: its counters change with each message.
  const { rows } = await transaction.query<{ newestAt: string | null }>(
    'SELECT last_message_at AS "newestAt" FROM conversations WHERE id = $1 FOR UPDATE',
    [message.conversationId],
  );
  const [chat] = rows;
  if (!chat) return null;
  const occurredAt = await placeInChat(transaction, message, chat.newestAt);
  const { media } = message;
  const row = {
    id: newMessageId(),
    account_id: message.accountId,
    conversation_id: message.conversationId,
    // An empty text would be a key, and all later messages without one would seem to be there already.
    provider_message_id: message.providerMessageId || null,
    client_message_id: message.clientMessageId || null,
    direction: message.direction,
    message_type: message.messageType ?? 'text',
    body: message.body,
    status: message.status,
    source_language: message.sourceLanguage,
    occurred_at: dbTime(occurredAt),
    created_at: dbTime(now()),
    media_file_name: media && cutText(media.fileName, 512),
    media_mime_type: media && cutText(media.mimeType, 191),
    media_size_bytes: media?.sizeBytes,
    sent_at: message.direction === 'outbound' && confirmedSend(message) ? dbTime(occurredAt) : null,
    local_unread: isArrival(message),
  };
  const copy = message.historical && !media && (await takeOverImported(transaction, row, occurredAt));
  if (copy) return { id: copy, occurredAt };
  await insertIfAbsent(transaction, 'messages', row, key);
  return { id: row.id, occurredAt };
}

/**
 * When the message was said. Whatever the clocks show: what we say comes after all that is there, and what comes in live
 * after all that we have said.
 */
async function placeInChat(
  transaction: DatabaseTransaction,
  message: NewMessage,
  newestAt: string | null,
): Promise<string> {
  const occurredAt = message.occurredAt ?? chatNow();
  const isOurs = message.direction === 'outbound' && !message.occurredAt;
  if (newestAt === null || !(isOurs || isArrival(message))) return occurredAt;
  const latest = await bringBackMisdated(transaction, message.conversationId, newestAt);
  if (Date.parse(latest) <= Date.parse(occurredAt)) return occurredAt;
  const { rows } = await transaction.query<{ occurred_at: string }>(
    `SELECT occurred_at FROM messages
     WHERE conversation_id = $1 AND occurred_at > $2 AND occurred_at <= $3
       ${isOurs ? '' : `AND direction = 'outbound' AND client_message_id IS NOT NULL`}
     ORDER BY occurred_at DESC LIMIT 1`,
    [message.conversationId, dbTime(occurredAt), dbTime(latest)],
  );
  const [before] = rows;
  return before ? new Date(Date.parse(before.occurred_at) + 1).toISOString() : occurredAt;
}

/** Moves the chat in the list. Only the writer whose insert won may call this, or the message would count twice. */
export async function noteInConversation(
  transaction: DatabaseTransaction,
  message: NewMessage,
  occurredAt: string,
): Promise<void> {
  const arrival = isArrival(message)
    ? ', unread_count = unread_count + 1, hidden_at = NULL, archived_at = NULL'
    : '';
  await transaction.query(
    `UPDATE conversations SET updated_at = $2,
       last_message_at = CASE WHEN last_message_at > $2 THEN last_message_at ELSE $2 END${arrival}
     WHERE id = $1`,
    [message.conversationId, dbTime(occurredAt)],
  );
}

/** The last step: the customer's history, and the message as it will be after the commit. */
export async function accountedMessage(transaction: DatabaseTransaction, id: string): Promise<Message> {
  await recordMessageFact(transaction, id);
  const message = await messageOfAnyOwner(transaction, id);
  if (!message) throw new Error('Message accounting row is unavailable');
  return message;
}

/**
 * Accounts for a message right after `insertMessage`, in as few steps as it takes, and gives it. Null when one of its keys
 * was taken.
 */
export async function accountedInsert(
  transaction: DatabaseTransaction,
  id: string,
  message: NewMessage,
  occurredAt: string,
): Promise<Message | null> {
  type InsertedRow = MessageRow & Pick<SentFact, 'contact_id'> & { is_contact: unknown };
  const { rows } = await transaction.query<InsertedRow>(
    `SELECT m.*, NULL AS translation_id, c.contact_id, ${isContact} AS is_contact
     FROM messages m JOIN conversations c ON c.id = m.conversation_id WHERE m.id = $1`,
    [id],
  );
  const [row] = rows;
  if (!row) return null;
  await noteInConversation(transaction, message, occurredAt);
  const fact = { ...row, message_id: id, quote_id: null };
  if (toBoolean(row.is_contact)) await recordSentFact(transaction, fact, row.occurred_at);
  return assembleMessages(rows)[0] ?? null;
}
