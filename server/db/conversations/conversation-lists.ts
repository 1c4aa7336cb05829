import { formerAddress } from '../../../shared/conversations/read-only-chat.ts';
import type { Conversation } from '../../../shared/types.ts';
import { updateRow, upsert } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { dbTime, now, requireOwner } from '../records.ts';
import { conversations } from './conversations.ts';

/** What the user does with a chat in the list: remove, archive, bring back, mark as read or unread. */
export const conversationLists = { changeConversationList, removeConversationRecord, markConversationRead };

const changes = {
  hide: 'hidden_at = $3',
  restore: 'hidden_at = NULL, archived_at = NULL',
  archive: 'archived_at = $3',
  unarchive: 'archived_at = NULL',
  unread: 'unread_count = CASE WHEN unread_count < 1 THEN 1 ELSE unread_count END',
};

/** A chat is removed from the list as the user knew it: one whose customer has written since then stays there. */
async function changeConversationList(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
  action: keyof typeof changes,
  knownInboundAt?: string | null,
): Promise<Conversation | null> {
  requireOwner(owner);
  await handle.query(
    `UPDATE conversations SET updated_at = $3, ${changes[action]}
     WHERE id = $1 AND account_id IN (SELECT id FROM channel_accounts WHERE owner_user_id = $2)`,
    [id, owner, dbTime(now())],
  );
  const changed = await conversations.getConversation(handle, owner, id);
  const isKnown = knownInboundAt === undefined || changed?.lastInboundAt === knownInboundAt;
  if (!changed || action !== 'hide' || isKnown) return changed;
  return changeConversationList(handle, owner, id, 'restore');
}

/**
 * Deletes the row of a chat that was removed from the list; false for any other. Its messages stay under its id, which
 * is kept for the day on which the chat comes back.
 */
async function removeConversationRecord(database: Database, owner: string, id: string): Promise<boolean> {
  requireOwner(owner);
  const stored = await conversations.getConversation(database, owner, id);
  if (!stored) return false;
  return retryTransaction(database, async (transaction) => {
    // The link will refer to both, and everybody locks them before a chat.
    await lockShared(transaction, 'channel_accounts', stored.accountId);
    await lockShared(transaction, 'contacts', stored.contactId);
    const conversation = await lockConversation(transaction, owner, id);
    if (!conversation?.hidden_at) return false;
    const { account_id, contact_id, provider_conversation_id } = conversation;
    // Of two removed chats with one address, the last one comes back to it.
    const { rows: others } = await transaction.query<{ id: string }>(
      `SELECT id FROM conversation_history_links
       WHERE account_id = $1 AND provider_conversation_id = $2 AND id <> $3`,
      [account_id, provider_conversation_id, id],
    );
    for (const other of others) {
      await updateRow(transaction, 'conversation_history_links', other.id, {
        provider_conversation_id: formerAddress + other.id,
      });
    }
    const link = { id, account_id, contact_id, provider_conversation_id };
    await upsert(
      transaction,
      'conversation_history_links',
      link,
      ['id'],
      ['contact_id', 'provider_conversation_id'],
    );
    await transaction.query('DELETE FROM conversations WHERE id = $1', [id]);
    // Otherwise they would count again once the user has read what comes later.
    await transaction.query(
      'UPDATE messages SET local_unread = false WHERE conversation_id = $1 AND local_unread = true',
      [id],
    );
    return true;
  });
}

/** How many messages one call marks as read. */
const readLimit = 200;

/** Marks the messages that the user saw, and counts again what is left. */
async function markConversationRead(
  database: Database,
  owner: string,
  id: string,
  messageIds: readonly string[],
): Promise<void> {
  const seen = [...new Set(messageIds)].slice(0, readLimit);
  if (seen.length === 0) return;
  await retryTransaction(database, async (transaction) => {
    if (!(await lockConversation(transaction, owner, id))) return;
    await transaction.query(
      `UPDATE messages SET local_unread = false
       WHERE conversation_id = $1 AND local_unread = true AND id IN (${parameterList(seen, 2)})`,
      [id, ...seen],
    );
    const { rows } = await transaction.query(
      'SELECT COUNT(*) AS unread FROM messages WHERE conversation_id = $1 AND local_unread = true',
      [id],
    );
    await updateRow(transaction, 'conversations', id, {
      unread_count: Number(rows[0]?.unread),
      updated_at: dbTime(now()),
    });
  });
}

interface ListedConversation {
  account_id: string;
  contact_id: string;
  provider_conversation_id: string;
  hidden_at: string | null;
}

export async function lockConversation(
  transaction: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<ListedConversation | undefined> {
  const { rows } = await transaction.query<ListedConversation>(
    `SELECT account_id, contact_id, provider_conversation_id, hidden_at FROM conversations
     WHERE id = $1 AND EXISTS (SELECT 1 FROM channel_accounts
       WHERE channel_accounts.id = conversations.account_id AND owner_user_id = $2)
     FOR UPDATE`,
    [id, owner],
  );
  return rows[0];
}
