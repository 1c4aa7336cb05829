import type { MessageDirection } from '../../../shared/types.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { liveMessage } from '../messages/message-filters.ts';

export interface DraftMessage {
  id: string;
  body: string;
  direction: MessageDirection;
  occurred_at: string;
  message_type: string;
  source_language: string | null;
}

/**
 * The messages that a draft may be about; the first two parameters are owner and conversation. Of COALESCE a database
 * without statistics expects nothing: it then walks back on the index instead of sorting the whole chat.
 */
const liveMessages = `FROM messages m WHERE m.conversation_id = $2 AND m.imported = false AND COALESCE(
  ${liveMessage('m')} AND m.account_id IN (SELECT id FROM channel_accounts WHERE owner_user_id = $1), false)`;

const columns = 'm.id, m.body, m.direction, m.occurred_at, m.message_type, m.source_language';

export async function selectMessages(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  rest: string,
  params: readonly SqlValue[] = [],
): Promise<DraftMessage[]> {
  const { rows } = await handle.query<DraftMessage>(`SELECT ${columns} ${liveMessages} ${rest}`, [
    owner,
    conversationId,
    ...params,
  ]);
  return rows;
}

/** The newest ones, the oldest of them first. */
export async function recent(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  count = 10,
): Promise<DraftMessage[]> {
  // As a parameter the limit would be unknown to PostgreSQL, which then prepares to give the whole chat.
  const order = `ORDER BY m.occurred_at DESC, m.id DESC LIMIT ${Math.trunc(count)}`;
  return (await selectMessages(handle, owner, conversationId, order)).reverse();
}
