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

/** The messages that a draft may be about; the first two parameters are owner and conversation. */
export const liveMessages = `FROM messages m
  JOIN channel_accounts a ON a.id = m.account_id AND a.owner_user_id = $1
  WHERE m.conversation_id = $2 AND ${liveMessage('m')}`;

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
  const order = 'ORDER BY m.occurred_at DESC, m.id DESC LIMIT $3';
  return (await selectMessages(handle, owner, conversationId, order, [count])).reverse();
}
