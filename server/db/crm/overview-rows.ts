import { saleSignals } from '../../../shared/conversations/sales-stage.ts';
import { systemNotice } from '../../../shared/crm/crm-workflow.ts';
import type { Message } from '../../../shared/types.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { effectiveMessage } from '../messages/message-filters.ts';
import { requireOwner } from '../records.ts';

export const overviewRows = { readAccountNames, readUnansweredMessages };

/** The owner's accounts under the alias `a`, or one of them. */
const ownAccounts = 'a.owner_user_id = $1 AND ($2::text IS NULL OR a.id = $2)';

async function readAccountNames(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
): Promise<Map<string, string>> {
  requireOwner(owner);
  const { rows } = await handle.query<{ id: string; name: string }>(
    `SELECT a.id, a.name FROM channel_accounts a WHERE ${ownAccounts}`,
    [owner, accountId],
  );
  return new Map(rows.map(({ id, name }) => [id, name]));
}

type SaidText = Pick<Message, 'conversationId' | 'body'>;

/** Those of each conversation's 20 newest messages that may be automatic notices. */
export async function readRecentNotices(
  handle: DatabaseTransaction,
  owner: string,
  conversationIds: readonly string[],
): Promise<SaidText[]> {
  requireOwner(owner);
  if (conversationIds.length === 0) return [];
  const { rows } = await handle.query<SaidText>(
    `SELECT m.conversation_id AS "conversationId", m.body
     FROM messages m JOIN channel_accounts a ON a.id = m.account_id
     WHERE a.owner_user_id = $1 AND m.conversation_id IN (${parameterList(conversationIds, 2)}) AND m.imported = false
       AND ${mentions(handle, 'm.body', tellingTexts)} AND ${mentions(handle, 'm.body', loosely(systemNotice))}
       AND (
         SELECT n.id FROM messages n
         WHERE n.conversation_id = m.conversation_id AND n.imported = false AND n.occurred_at >= m.occurred_at
           AND (n.occurred_at > m.occurred_at OR n.id > m.id)
         ORDER BY n.occurred_at DESC, n.id DESC LIMIT 1 OFFSET 19) IS NULL`,
    [owner, ...conversationIds],
  );
  return rows;
}

export type TellingMessage = Pick<Message, 'id' | 'conversationId' | 'body' | 'direction' | 'occurredAt'>;

/** The messages of all time that may tell how far a sale has come, or that nobody stands behind a contact. */
export async function readTellingMessages(
  handle: DatabaseTransaction,
  owner: string,
  conversationIds: readonly string[],
): Promise<TellingMessage[]> {
  requireOwner(owner);
  if (conversationIds.length === 0) return [];
  const { rows } = await handle.query<TellingMessage>(
    `SELECT m.id, m.conversation_id AS "conversationId", m.body, m.direction, m.occurred_at AS "occurredAt"
     FROM messages m JOIN channel_accounts a ON a.id = m.account_id
     WHERE a.owner_user_id = $1 AND m.conversation_id IN (${parameterList(conversationIds, 2)})
       AND ${effectiveMessage('m')} AND ${mentions(handle, 'm.body', tellingTexts)}
     ORDER BY m.occurred_at, m.id`,
    [owner, ...conversationIds],
  );
  return rows;
}

/**
 * Whether a text fits. PostgreSQL compares faster without the rules of a language. The pattern stands in the statement:
 * that is how it finds the index on the messages that fit.
 */
function mentions({ kind }: DatabaseTransaction, column: string, pattern: string): string {
  return kind === 'mysql'
    ? `LOWER(${column}) REGEXP '${pattern}'`
    : `LOWER(${column}) COLLATE "C" ~ '${pattern}'`;
}

/**
 * The engines write the edge of a word differently, and know fewer blanks. So they find too much, and the rules read it
 * again.
 */
function loosely(...patterns: RegExp[]): string {
  const loose = ({ source }: RegExp) =>
    source.replaceAll('\\b', '').toLowerCase().replaceAll('\\s', '[^a-z0-9]');
  return patterns.map(loose).join('|');
}

/** An index on messages has this pattern, too: when a rule changes, it needs a new one. */
const tellingTexts = loosely(systemNotice, ...saleSignals);

export interface SentQuotation {
  id: string;
  number: string;
  rootId: string;
  revision: number;
  contactId: string;
  conversationId: string;
  validUntil: string | null;
}

/** What was offered to these contacts, and not deleted since. */
export async function readSentQuotations(
  handle: DatabaseTransaction,
  owner: string,
  contactIds: readonly string[],
): Promise<SentQuotation[]> {
  requireOwner(owner);
  if (contactIds.length === 0) return [];
  const { rows } = await handle.query<SentQuotation>(
    `SELECT d.id, d.number, d.root_id AS "rootId", d.revision, d.contact_id AS "contactId",
       d.conversation_id AS "conversationId", d.valid_until AS "validUntil"
     FROM workbench_documents d
     WHERE d.owner_user_id = $1 AND d.contact_id IN (${parameterList(contactIds, 2)}) AND d.type = 'QUOTATION'
       AND d.status = 'sent' AND d.deleted_at IS NULL`,
    [owner, ...contactIds],
  );
  return rows.map((quotation) => ({ ...quotation, revision: Number(quotation.revision) }));
}

export interface UnansweredMessage {
  id: string;
  conversationId: string;
  accountId: string;
  occurredAt: string;
  /** What the contact calls itself. */
  customer: string;
}

/** The customer's message where nothing came after it, the oldest first. */
async function readUnansweredMessages(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
): Promise<UnansweredMessage[]> {
  requireOwner(owner);
  const { rows } = await handle.query<UnansweredMessage>(
    `SELECT m.id, m.conversation_id AS "conversationId", m.account_id AS "accountId",
       m.occurred_at AS "occurredAt", p.display_name AS customer
     FROM conversations c
     JOIN contacts p ON p.id = c.contact_id
     JOIN channel_accounts a ON a.id = c.account_id
     JOIN messages m ON m.id = (
       SELECT n.id FROM messages n WHERE n.conversation_id = c.id AND ${effectiveMessage('n')}
       ORDER BY n.occurred_at DESC, n.id DESC LIMIT 1)
     WHERE ${ownAccounts} AND m.direction = 'inbound'
     ORDER BY m.occurred_at, m.id`,
    [owner, accountId],
  );
  return rows;
}
