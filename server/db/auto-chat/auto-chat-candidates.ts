import type { Provider } from '../../../shared/types.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { reaction } from '../messages/message-filters.ts';
import { dbTime } from '../records.ts';

export const autoChatCandidates = { listAutoChatCandidates };

/** A chat in which the customer had the last word. */
interface AutoChatCandidate {
  conversationId: string;
  accountId: string;
  accountName: string;
  accountProvider: Provider;
  contactName: string;
  profileName: string;
  contactPhone: string;
  inboundMessageId: string;
  inboundBody: string;
  inboundAt: string;
}

interface CandidateFilter {
  accountId?: string | null | undefined;
  /** Older messages are left to people. */
  sinceIso: string;
  limit?: number | undefined;
}

/**
 * The newest messages first. Any message of ours is an answer, also one that failed; imported messages count on
 * neither side.
 */
async function listAutoChatCandidates(
  handle: DatabaseTransaction,
  owner: string,
  { accountId, sinceIso, limit = 25 }: CandidateFilter,
): Promise<AutoChatCandidate[]> {
  const { rows } = await handle.query<AutoChatCandidate>(
    `SELECT c.id AS "conversationId", a.id AS "accountId", a.name AS "accountName",
       a.provider AS "accountProvider", p.display_name AS "contactName", p.profile_name AS "profileName",
       COALESCE(p.phone, '') AS "contactPhone", m.id AS "inboundMessageId", m.body AS "inboundBody",
       m.occurred_at AS "inboundAt"
     FROM conversations c
     JOIN channel_accounts a ON a.id = c.account_id
     JOIN contacts p ON p.id = c.contact_id
     JOIN messages m ON m.id = (
       SELECT i.id FROM messages i
       WHERE i.conversation_id = c.id AND i.direction = 'inbound' AND i.imported = false AND i.occurred_at >= $3
         AND NOT ${reaction('i')}
       ORDER BY i.occurred_at DESC, i.created_at DESC LIMIT 1)
     WHERE a.owner_user_id = $1 AND ($2::text IS NULL OR a.id = $2)
       AND NOT EXISTS (
         SELECT 1 FROM messages o
         WHERE o.conversation_id = c.id AND o.direction = 'outbound' AND o.imported = false
           AND o.occurred_at > m.occurred_at)
     ORDER BY m.occurred_at DESC LIMIT $4`,
    [owner, accountId, dbTime(sinceIso), limit],
  );
  return rows;
}
