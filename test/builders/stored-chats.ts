import { selectMessages } from '../../server/db/messages/message-rows.ts';
import type { Repository } from '../../server/db/repository.ts';
import type { Conversation, Message } from '../../shared/types.ts';

/** The chats in the lists of all owners, or those of an account: the newest first. */
export async function storedChats(
  { database, conversationOfAnyOwner }: Repository,
  accountId?: string,
): Promise<Conversation[]> {
  const { rows } = await database.query<{ id: string }>(
    `SELECT id FROM conversations
     WHERE hidden_at IS NULL AND archived_at IS NULL AND ($1::text IS NULL OR account_id = $1)
     ORDER BY last_message_at DESC NULLS LAST, created_at DESC`,
    [accountId],
  );
  const chats = await Promise.all(rows.map(({ id }) => conversationOfAnyOwner(id)));
  return chats.filter((chat) => chat !== null);
}

/** All of a chat, whoever it belongs to: the oldest first. */
export function storedMessages({ database }: Repository, conversationId: string): Promise<Message[]> {
  return selectMessages(database, 'm.conversation_id = $1', [conversationId]);
}
