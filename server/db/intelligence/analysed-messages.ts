import type { Message } from '../../../shared/types.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { liveMessage, quotedText } from '../messages/message-filters.ts';
import { requireOwner } from '../records.ts';

export type AnalysedMessage = Pick<
  Message,
  'id' | 'direction' | 'body' | 'occurredAt' | 'revokedAt' | 'imported'
>;

/** What an analysis is made of. */
export const analysedMessages = { listAnalysedMessages, readChatState };

/** Oldest first. Only what is read of them: this is asked again and again, also of long chats. */
async function listAnalysedMessages(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<AnalysedMessage[]> {
  requireOwner(owner);
  const { rows } = await handle.query<Omit<AnalysedMessage, 'revokedAt' | 'imported'>>(
    `SELECT m.id, m.direction, ${quotedText('m')} AS body, m.occurred_at AS "occurredAt"
     FROM messages m JOIN channel_accounts a ON a.id = m.account_id AND a.owner_user_id = $2
     WHERE m.conversation_id = $1 AND ${liveMessage('m')}
     ORDER BY m.occurred_at, m.created_at, m.id`,
    [conversationId, owner],
  );
  return rows.map((row) => ({ ...row, revokedAt: null, imported: false }));
}

/** When a message was last stored or revoked, and whether some come from an imported chat. */
async function readChatState(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<{ changedAt: number; hasImported: boolean }> {
  requireOwner(owner);
  const { rows } = await handle.query<{
    stored_at: string | null;
    revoked_at: string | null;
    imported: unknown;
  }>(
    `SELECT MAX(m.created_at) AS stored_at, MAX(m.revoked_at) AS revoked_at,
       MAX(CASE WHEN m.imported = true THEN 1 ELSE 0 END) AS imported
     FROM messages m JOIN channel_accounts a ON a.id = m.account_id AND a.owner_user_id = $2
     WHERE m.conversation_id = $1`,
    [conversationId, owner],
  );
  const times = [rows[0]?.stored_at, rows[0]?.revoked_at].map((time) => (time ? Date.parse(time) : 0));
  return { changedAt: Math.max(...times), hasImported: Number(rows[0]?.imported) === 1 };
}
