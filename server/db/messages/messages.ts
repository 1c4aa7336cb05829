import { NEWEST_MESSAGES } from '../../../shared/messages/newest-messages.ts';
import type { Message, MessageDirection } from '../../../shared/types.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { accountedInsert, accountedMessage, insertMessage, type NewMessage } from './message-accounting.ts';
import { saidMessage } from './message-filters.ts';
import { getMessage, messageOfAnyOwner, selectMessages } from './message-rows.ts';
import { outgoingMessages } from './outgoing-messages.ts';

export const messages = {
  createMessage,
  findMessageByIdempotency,
  getMessage,
  messageOfAnyOwner,
  listMessages,
  newestMessages,
  receptionMessages,
  oldestWhatsAppMessage,
  getLastInboundAt,
  getMessageOwnerUserId,
};

/** Stores a message once: whoever brings it again gets the row that stands, unchanged. */
async function createMessage(database: Database, input: NewMessage): Promise<Message> {
  const { direction, clientMessageId } = input;
  if (direction === 'outbound' && clientMessageId) {
    return outgoingMessages.upsertOutgoingMessage(database, { ...input, clientMessageId });
  }
  return retryTransaction(database, async (transaction) => {
    if (input.historical && transaction.kind === 'embedded') {
      // A phone hands over tens of thousands. They reach the disk together, with the next write of anybody.
      await transaction.exec('SET LOCAL synchronous_commit = off');
    }
    const row = await insertMessage(transaction, input);
    const inserted = row && (await accountedInsert(transaction, row.id, input, row.occurredAt));
    if (inserted) return inserted;
    const storedId = await findId(transaction, input, 'FOR UPDATE');
    if (!storedId) throw new Error('Message could not be claimed idempotently');
    return accountedMessage(transaction, storedId);
  });
}

type MessageKeys = Pick<NewMessage, 'accountId' | 'providerMessageId' | 'clientMessageId'>;

async function findMessageByIdempotency(
  handle: DatabaseTransaction,
  accountId: string,
  providerMessageId?: string | null,
  clientMessageId?: string | null,
): Promise<Message | null> {
  const id = await findId(handle, { accountId, providerMessageId, clientMessageId });
  return id ? messageOfAnyOwner(handle, id) : null;
}

/** Asks for one key after the other: for both at once an engine may read, and lock, the whole account. */
async function findId(
  handle: DatabaseTransaction,
  { accountId, providerMessageId, clientMessageId }: MessageKeys,
  lock: 'FOR UPDATE' | '' = '',
): Promise<string | undefined> {
  const keys = [
    ['provider_message_id', providerMessageId],
    ['client_message_id', clientMessageId],
  ] as const;
  for (const [column, value] of keys) {
    if (!value) continue;
    const { rows } = await handle.query<{ id: string }>(
      `SELECT id FROM messages WHERE account_id = $1 AND ${column} = $2 ${lock}`,
      [accountId, value],
    );
    if (rows[0]) return rows[0].id;
  }
  return undefined;
}

/** The whole chat, oldest first. */
function listMessages(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<Message[]> {
  return selectMessages(handle, 'm.conversation_id = $1 AND a.owner_user_id = $2', [conversationId, owner]);
}

/** The end of the chat, oldest first. With fewer than `NEWEST_MESSAGES` it is the whole. */
function newestMessages(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<Message[]> {
  return selectNewest(handle, [conversationId, owner], NEWEST_MESSAGES);
}

/** The end of the chat as an automatic answer may read it: what was said, and received or certainly sent. */
async function receptionMessages(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<Message[]> {
  const newest = await selectNewest(handle, [conversationId, owner], 60, `AND ${saidMessage('m')}`);
  return newest.sort(byTurn);
}

function selectNewest(
  handle: DatabaseTransaction,
  params: [conversationId: string, owner: string],
  limit: number,
  condition = '',
): Promise<Message[]> {
  // The index knows the newest by their time alone. Without it a long chat would be sorted as a whole.
  const since = `SELECT MIN(occurred_at) FROM (
    SELECT m.occurred_at FROM messages m WHERE m.conversation_id = $1 ${condition}
    ORDER BY m.occurred_at DESC LIMIT ${limit}) newest`;
  return selectMessages(
    handle,
    `m.conversation_id = $1 AND a.owner_user_id = $2 AND m.occurred_at >= (${since}) ${condition}
     ORDER BY m.occurred_at DESC, m.created_at DESC, m.id DESC LIMIT ${limit}`,
    params,
  );
}

/**
 * A channel tells whole seconds, and our own messages have the exact time: a quick answer would stand before what it
 * answers. Within a second, what was stored first was said first.
 */
function byTurn(one: Message, other: Message): number {
  const second = ({ occurredAt }: Message) => Math.floor(Date.parse(occurredAt) / 1000);
  return second(one) - second(other) || Date.parse(one.createdAt) - Date.parse(other.createdAt);
}

/** Names a message to the phone, which then sends what came before it. */
async function oldestWhatsAppMessage(
  handle: DatabaseTransaction,
  conversationId: string,
): Promise<{ id: string; fromMe: boolean; timestamp: number } | null> {
  const { rows } = await handle.query<{
    provider_message_id: string;
    direction: MessageDirection;
    occurred_at: string;
  }>(
    `SELECT provider_message_id, direction, occurred_at FROM messages
     WHERE conversation_id = $1 AND imported = false AND provider_message_id NOT LIKE 'history:%'
       AND (direction = 'inbound' OR status IN ('accepted', 'delivered', 'read'))
     ORDER BY occurred_at, id LIMIT 1`,
    [conversationId],
  );
  const [oldest] = rows;
  return oldest
    ? {
        id: oldest.provider_message_id,
        fromMe: oldest.direction === 'outbound',
        timestamp: Date.parse(oldest.occurred_at),
      }
    : null;
}

async function getLastInboundAt(handle: DatabaseTransaction, conversationId: string): Promise<string | null> {
  const { rows } = await handle.query<{ occurred_at: string }>(
    `SELECT occurred_at FROM messages WHERE conversation_id = $1 AND direction = 'inbound'
     ORDER BY occurred_at DESC LIMIT 1`,
    [conversationId],
  );
  return rows[0]?.occurred_at ?? null;
}

async function getMessageOwnerUserId(handle: DatabaseTransaction, id: string): Promise<string | null> {
  const { rows } = await handle.query<{ owner_user_id: string | null }>(
    `SELECT a.owner_user_id FROM messages m JOIN channel_accounts a ON a.id = m.account_id WHERE m.id = $1`,
    [id],
  );
  return rows[0]?.owner_user_id ?? null;
}
