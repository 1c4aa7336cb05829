import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';

export const messageTexts = { listMessageTexts, newestMessageTexts };

/** A message as text alone, for readers that go through whole chats. */
export interface MessageText {
  id: string;
  occurredAt: string;
  direction: string;
  body: string;
  messageType: string;
  status: string;
  sourceLanguage: string | null;
}

/** The whole chat, oldest first, with what was taken back or imported. */
function listMessageTexts(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<MessageText[]> {
  return select(handle, 'true ORDER BY m.occurred_at, m.created_at, m.id', [conversationId, owner]);
}

/** The end of the chat, oldest first, without what was imported. */
async function newestMessageTexts(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  limit: number,
): Promise<MessageText[]> {
  const newest = 'm.imported = false ORDER BY m.occurred_at DESC, m.created_at DESC, m.id DESC LIMIT $3';
  return (await select(handle, newest, [conversationId, owner, limit])).reverse();
}

async function select(
  handle: DatabaseTransaction,
  conditionAndOrder: string,
  params: readonly SqlValue[],
): Promise<MessageText[]> {
  const { rows } = await handle.query<MessageText>(
    `SELECT m.id, m.occurred_at AS "occurredAt", m.direction, m.body, m.message_type AS "messageType", m.status,
       m.source_language AS "sourceLanguage"
     FROM messages m JOIN channel_accounts a ON a.id = m.account_id
     WHERE m.conversation_id = $1 AND a.owner_user_id = $2 AND ${conditionAndOrder}`,
    params,
  );
  return rows;
}
