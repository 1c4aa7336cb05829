import { randomUUID } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import { cutText } from '../../../shared/text.ts';
import type { MessageDirection } from '../../../shared/types.ts';
import { linkCustomer } from '../crm/customer-master.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { newMessageId } from '../messages/message-rows.ts';
import { dbTime, now } from '../records.ts';
import { LONGEST_APART_MS } from './imported-copies.ts';

// Chats from the files that phones export. They are history: never unread, and no contact with a customer.

/** The contact behind a participant of a file, who has a name but no number. */
export function ensureImportedContact(
  database: Database,
  contact: { accountId: string; providerContactId: string; name: string },
): Promise<{ id: string; isNew: boolean }> {
  const { accountId, providerContactId, name } = contact;
  return retryTransaction(database, async (transaction) => {
    const { rows } = await transaction.query<{ id: string }>(
      'SELECT id FROM contacts WHERE account_id = $1 AND provider_contact_id = $2',
      [accountId, providerContactId],
    );
    if (rows[0]) return { id: rows[0].id, isNew: false };
    const id = randomUUID();
    await transaction.query(
      `INSERT INTO contacts (id, account_id, provider_contact_id, display_name, source, origin, created_at, updated_at)
       VALUES ($1, $2, $3, $4, 'whatsapp_web', 'imported', $5, $5)`,
      [id, accountId, providerContactId, name, dbTime(now())],
    );
    await linkCustomer(transaction, id);
    return { id, isNew: true };
  });
}

export async function oldestConversation(
  handle: DatabaseTransaction,
  contactId: string,
): Promise<string | undefined> {
  const { rows } = await handle.query<{ id: string }>(
    'SELECT id FROM conversations WHERE contact_id = $1 ORDER BY created_at, id LIMIT 1',
    [contactId],
  );
  return rows[0]?.id;
}

interface HistoryText {
  direction: MessageDirection;
  occurredAt: string;
  body: string;
}

export interface StoredText extends HistoryText {
  id: string;
  /** What came from a file is text, with the name of what was sent. */
  messageType: string;
}

const textColumns = `id, direction, occurred_at AS "occurredAt", body,
  CASE WHEN imported THEN 'text' ELSE message_type END AS "messageType"`;

const PAGE_SIZE = 2000;

/** What a conversation holds, in pages, so that others are served while a long one is read. */
export async function* storedTexts(
  handle: DatabaseTransaction,
  conversationId: string,
): AsyncGenerator<StoredText[]> {
  let last = { occurredAt: '0001-01-01T00:00:00.000Z', id: '' };
  for (;;) {
    const { rows } = await handle.query<StoredText>(
      `SELECT ${textColumns} FROM messages
       WHERE conversation_id = $1 AND occurred_at >= $2 AND (occurred_at > $2 OR id > $3)
       ORDER BY occurred_at, id LIMIT ${PAGE_SIZE}`,
      [conversationId, dbTime(last.occurredAt), last.id],
    );
    yield rows;
    const end = rows.at(-1);
    if (!end || rows.length < PAGE_SIZE) return;
    last = end;
  }
}

/** What the conversation holds from the time of these messages. */
async function textsBeside(
  transaction: DatabaseTransaction,
  conversationId: string,
  messages: readonly ImportedMessage[],
): Promise<StoredText[]> {
  const times = messages.map(({ occurredAt }) => Date.parse(occurredAt)).sort((a, b) => a - b);
  const [first = 0, last = 0] = [times[0], times.at(-1)];
  const { rows } = await transaction.query<StoredText>(
    `SELECT ${textColumns} FROM messages
     WHERE conversation_id = $1 AND occurred_at > $2 AND occurred_at < $3 ORDER BY occurred_at, id`,
    [conversationId, dbTime(first - LONGEST_APART_MS), dbTime(last + LONGEST_APART_MS)],
  );
  return rows;
}

export interface ImportedMessage extends HistoryText {
  /** Names the message within its file and conversation, so that it is stored once. */
  providerMessageId: string;
  sender: string;
}

export interface ImportedRow extends ImportedMessage {
  id: string;
  isNew: boolean;
}

/**
 * Stores at least one message, unless it is there already, and gives the row of each. A removed chat shows again.
 * `findKnown` names those that the chat has from elsewhere.
 */
export function storeImportedMessages(
  database: Database,
  conversation: { id: string; accountId: string },
  messages: readonly ImportedMessage[],
  findKnown?: (stored: readonly StoredText[]) => readonly (string | undefined)[],
): Promise<ImportedRow[]> {
  const { id, accountId } = conversation;
  return retryTransaction(database, async (transaction) => {
    await lockShared(transaction, 'channel_accounts', accountId);
    const chat = await transaction.query('SELECT id FROM conversations WHERE id = $1 FOR UPDATE', [id]);
    // Messages without a conversation would be out of sight.
    if (chat.rows.length === 0) throw conversationGone();
    // Asked only now that nobody else writes there: the phone may be handing over the same chat.
    const known = findKnown?.(await textsBeside(transaction, id, messages));
    const stored = await storedIds(transaction, accountId, messages);
    const rows = messages.map((message, index) => {
      const there = known?.[index] ?? stored.get(message.providerMessageId);
      return { ...message, id: there ?? newMessageId(), isNew: !there };
    });
    const fresh = rows.filter(({ isNew }) => isNew);
    if (fresh.length === 0) return rows;
    await insertMessages(transaction, conversation, fresh);
    await transaction.query(
      `UPDATE conversations SET hidden_at = NULL, updated_at = $2,
         last_message_at = (SELECT MAX(occurred_at) FROM messages WHERE conversation_id = $1)
       WHERE id = $1`,
      [id, dbTime(now())],
    );
    return rows;
  });
}

export function conversationGone(): DomainError {
  return new DomainError('HISTORY_TARGET', 409, '目标会话已经不存在，请重新预览并选择');
}

async function storedIds(
  transaction: DatabaseTransaction,
  accountId: string,
  messages: readonly ImportedMessage[],
): Promise<Map<string, string>> {
  const ids = messages.map(({ providerMessageId }) => providerMessageId);
  const { rows } = await transaction.query<{ id: string; name: string }>(
    `SELECT id, provider_message_id AS name FROM messages
     WHERE account_id = $1 AND provider_message_id IN (${parameterList(ids, 2)})`,
    [accountId, ...ids],
  );
  return new Map(rows.map(({ id, name }) => [name, id]));
}

async function insertMessages(
  transaction: DatabaseTransaction,
  { id, accountId }: { id: string; accountId: string },
  messages: readonly ImportedRow[],
): Promise<void> {
  const values = messages.map((message) => [
    message.id,
    message.providerMessageId,
    message.direction,
    message.body,
    dbTime(message.occurredAt),
    message.sender,
  ]);
  const rows = values.map(
    (row, index) => `($1, $2, $3, ${parameterList(row, 4 + index * row.length)}, 'text', 'read', true)`,
  );
  await transaction.query(
    `INSERT INTO messages (account_id, conversation_id, created_at, id, provider_message_id, direction, body,
       occurred_at, import_sender, message_type, status, imported)
     VALUES ${rows.join(', ')}`,
    [accountId, id, dbTime(now()), ...values.flat()],
  );
}

/** Whether the message still lacks its attachment. */
export async function lacksFile(handle: DatabaseTransaction, messageId: string): Promise<boolean> {
  const { rows } = await handle.query(
    'SELECT id FROM messages WHERE id = $1 AND media_storage_key IS NULL AND revoked_at IS NULL',
    [messageId],
  );
  return rows.length > 0;
}

/**
 * What a channel has told of the attachment stays. False when the message has been revoked or removed meanwhile, and nobody
 * would find the file.
 */
export async function attachImportedFile(
  handle: DatabaseTransaction,
  messageId: string,
  file: { name: string; sizeBytes: number; storageKey: string },
): Promise<boolean> {
  await handle.query(
    `UPDATE messages SET message_type = CASE WHEN media_mime_type IS NULL THEN 'file' ELSE message_type END,
       media_file_name = COALESCE(media_file_name, $2),
       media_mime_type = COALESCE(media_mime_type, 'application/octet-stream'),
       media_size_bytes = $3, media_storage_key = $4
     WHERE id = $1 AND media_storage_key IS NULL AND revoked_at IS NULL`,
    [messageId, cutText(file.name, 512), file.sizeBytes, file.storageKey],
  );
  const { rows } = await handle.query('SELECT id FROM messages WHERE id = $1 AND media_storage_key = $2', [
    messageId,
    file.storageKey,
  ]);
  return rows.length > 0;
}
