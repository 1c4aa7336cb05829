import type { DatabaseTransaction } from '../engine/database.ts';
import { reaction } from '../messages/message-filters.ts';
import { requireOwner } from '../records.ts';

/** What a reply rests on, besides that which others read too. */
export const contextRows = { chat, sentQuotations, storedMessageCount, newestSummaries };

export interface SentQuotation {
  number: string;
  status: string;
  currency: string;
  validUntil: string;
  lines: { model: string; incoterm?: string; unitPrice: number; quantity: number; unit?: string }[];
}

interface ChatPlace {
  accountId: string;
  conversationId: string;
}

/** Whose chat it is; null when it is none of the owner's. Asked many times for each reply, so no more is read. */
async function chat(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<{ accountId: string; contactId: string } | null> {
  requireOwner(owner);
  const { rows } = await handle.query<{ accountId: string; contactId: string }>(
    `SELECT c.account_id AS "accountId", c.contact_id AS "contactId"
     FROM conversations c JOIN channel_accounts a ON a.id = c.account_id
     WHERE c.id = $1 AND a.owner_user_id = $2`,
    [conversationId, owner],
  );
  return rows[0] ?? null;
}

/** The newest quotations that the customer has from this conversation and that no later revision replaces. */
async function sentQuotations(
  handle: DatabaseTransaction,
  owner: string,
  { accountId, conversationId, contactId }: ChatPlace & { contactId: string },
): Promise<SentQuotation[]> {
  requireOwner(owner);
  const { rows } = await handle.query<{ number: string; status: string; payload_json: string }>(
    `SELECT number, status, payload_json FROM workbench_documents document
     WHERE owner_user_id = $1 AND contact_id = $2 AND account_id = $3 AND conversation_id = $4
       AND type = 'QUOTATION' AND status = 'sent' AND deleted_at IS NULL
       AND NOT EXISTS (
         SELECT 1 FROM workbench_documents later
         WHERE later.owner_user_id = $1 AND later.root_id = document.root_id AND later.revision > document.revision)
       AND NOT EXISTS (
         SELECT 1 FROM messages m WHERE m.id = document.message_id AND m.revoked_at IS NOT NULL)
     ORDER BY created_at DESC, id DESC LIMIT 10`,
    [owner, contactId, accountId, conversationId],
  );
  return rows.map(({ number, status, payload_json }) => {
    const { currency = '', validUntil, lines = [] }: Partial<SentQuotation> = JSON.parse(payload_json);
    return { number, status, currency, validUntil: validUntil ?? '', lines };
  });
}

/** Without the message of the reply itself: a real channel stores it before the last check. */
async function storedMessageCount(
  handle: DatabaseTransaction,
  owner: string,
  { accountId, conversationId }: ChatPlace,
  ownClientMessageId: string,
): Promise<number> {
  requireOwner(owner);
  const { rows } = await handle.query(
    `SELECT COUNT(*) AS count,
       (SELECT COUNT(*) FROM messages WHERE account_id = $2 AND client_message_id = $3
          AND conversation_id = $1 AND revoked_at IS NULL) AS own
     FROM messages m WHERE conversation_id = $1 AND revoked_at IS NULL AND NOT ${reaction('m')}`,
    [conversationId, accountId, ownClientMessageId],
  );
  return Number(rows[0]?.count) - Number(rows[0]?.own);
}

interface SummaryRow {
  id: string;
  summary: string;
  up_to_occurred_at: string;
  up_to_message_id: string;
}

async function newestSummaries(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<SummaryRow[]> {
  requireOwner(owner);
  const { rows } = await handle.query<SummaryRow>(
    `SELECT id, summary, up_to_occurred_at, up_to_message_id FROM conversation_ai_summaries
     WHERE owner_user_id = $1 AND conversation_id = $2 ORDER BY up_to_occurred_at DESC, id LIMIT 2`,
    [owner, conversationId],
  );
  return rows;
}
