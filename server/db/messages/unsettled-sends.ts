import { contactName } from '../../../shared/contacts/contact-list.ts';
import type { Message } from '../../../shared/types.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { dbTime } from '../records.ts';
import { idWhenQueued } from './message-filters.ts';
import { selectMessages } from './message-rows.ts';
import { hasReceipt } from './send-receipts.ts';

/** What the send queue asks of the stored messages. */
export const unsettledSends = {
  listUnsettledSends,
  findSends,
  newestSendTime,
  countConversationsSince,
  listCustomerNames,
  releaseUnsentMessage,
};

/** Every message that was to be sent, is not known to have left and was not taken back, over all owners. */
function listUnsettledSends(handle: DatabaseTransaction): Promise<Message[]> {
  return selectMessages(
    handle,
    `m.direction = 'outbound' AND m.client_message_id IS NOT NULL
     AND m.status IN ('sending', 'unknown', 'failed') AND m.revoked_at IS NULL`,
    [],
  );
}

interface SendKey {
  accountId: string;
  clientMessageId: string;
}

/** The messages of many sends in one statement; also those of other sends that share ids with two of them. */
async function findSends(handle: DatabaseTransaction, sends: readonly SendKey[]): Promise<Message[]> {
  if (sends.length === 0) return [];
  const accounts = [...new Set(sends.map(({ accountId }) => accountId))];
  const ids = sends.map(({ clientMessageId }) => clientMessageId);
  return selectMessages(
    handle,
    `m.direction = 'outbound' AND m.account_id IN (${parameterList(accounts, 1)})
     AND m.client_message_id IN (${parameterList(ids, 1 + accounts.length)})`,
    [...accounts, ...ids],
  );
}

/** When the conversation last saw a message go out, from here or from the phone; in ms, 0 for never. */
async function newestSendTime(handle: DatabaseTransaction, conversationId: string): Promise<number> {
  const { rows } = await handle.query<{ occurred_at: string }>(
    `SELECT occurred_at FROM messages
     WHERE conversation_id = $1 AND direction = 'outbound' AND imported = false
       AND status NOT IN ('failed', 'queued')
     ORDER BY occurred_at DESC LIMIT 1`,
    [conversationId],
  );
  return rows[0] ? Date.parse(rows[0].occurred_at) : 0;
}

/** Without those that a history or a file brought: they hold nothing but older messages. */
async function countConversationsSince(
  handle: DatabaseTransaction,
  owner: string,
  since: number,
): Promise<number> {
  const { rows } = await handle.query(
    `SELECT COUNT(*) AS total FROM conversations c JOIN channel_accounts a ON a.id = c.account_id
     WHERE a.owner_user_id = $1 AND c.created_at > $2 AND c.imported = false
       AND (c.last_message_at IS NULL OR c.last_message_at > $2)`,
    [owner, dbTime(since)],
  );
  return Number(rows[0]?.total);
}

/** What the owner calls the customers of these conversations, by conversation. */
async function listCustomerNames(
  handle: DatabaseTransaction,
  owner: string,
  conversations: readonly string[],
): Promise<Map<string, string>> {
  const { rows } = await handle.query<{
    id: string;
    alias: string;
    displayName: string;
    phone: string | null;
  }>(
    `SELECT c.id, p.alias, p.display_name AS "displayName", p.phone
     FROM conversations c
     JOIN contacts p ON p.id = c.contact_id
     JOIN channel_accounts a ON a.id = c.account_id
     WHERE a.owner_user_id = $1 AND c.id IN (${parameterList(conversations, 2)})`,
    [owner, ...conversations],
  );
  return new Map(rows.map(({ id, phone, ...names }) => [id, contactName({ ...names, phone: phone ?? '' })]));
}

/** Lets a message be sent anew. False, and nothing changed, when there is a sign that it has left. */
function releaseUnsentMessage(database: Database, id: string): Promise<boolean> {
  return database.transaction(async (transaction) => {
    const { rows } = await transaction.query<Parameters<typeof hasReceipt>[0]>(
      `SELECT status, account_id AS "accountId", client_message_id AS "clientMessageId",
         provider_message_id AS "providerMessageId"
       FROM messages WHERE id = $1 FOR UPDATE`,
      [id],
    );
    const [message] = rows;
    if (!message || hasReceipt(message)) return false;
    // MySQL assigns from left to right.
    await transaction.query(
      `UPDATE messages SET provider_message_id = ${idWhenQueued}, status = 'queued' WHERE id = $1`,
      [id],
    );
    return true;
  });
}
