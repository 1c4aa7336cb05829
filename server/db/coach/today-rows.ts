/*
 * Reads the conversations and documents of the given contacts from which the day's list is made.
 * Both functions insist on an owner, give an empty list when there are no contacts, and reach
 * their rows through the owner's channel accounts, so contacts of others drop out. The raw rows
 * are then reshaped into the types of the board.
 */
import type { TodayConversation, TodayDocument } from '../../../shared/coach/today-board.ts';
import type { DocumentOffer } from '../documents/document-facts.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { boardMessage } from '../messages/message-filters.ts';
import { requireOwner } from '../records.ts';

// What the list for the day is worked out from.

/** Without COALESCE, PostgreSQL may take such messages for so rare that it sorts the whole chat instead of walking back. */
const newest = (condition: string) => `(SELECT n.id FROM messages n
  WHERE n.conversation_id = c.id AND n.imported = false AND COALESCE(${boardMessage('n')} AND ${condition}, false)
  ORDER BY n.occurred_at DESC, n.id DESC LIMIT 1)`;

/**
 * The fields of the last message come from a left join, so `direction` and `at` are null too when
 * `messageId` is.
 */
interface ConversationRow {
  id: string;
  accountId: string;
  contactId: string;
  name: string;
  messageId: string | null;
  direction: 'inbound' | 'outbound';
  at: string;
  lastInboundAt: string | null;
}

export async function readTodayConversations(
  handle: DatabaseTransaction,
  owner: string,
  contactIds: readonly string[],
): Promise<TodayConversation[]> {
  requireOwner(owner);
  // Without contacts the IN below would have no values.
  if (contactIds.length === 0) return [];
  // Each chat joins at most two messages by id: its newest, and its newest inbound one. Empty
  // names are skipped: alias '' with display name 'Maria' gives 'Maria'. The contact ids start at
  // $2, after the owner.
  const { rows } = await handle.query<ConversationRow>(
    `SELECT c.id, c.account_id AS "accountId", c.contact_id AS "contactId",
       COALESCE(NULLIF(p.alias, ''), NULLIF(p.display_name, ''), p.phone, '') AS name,
       l.id AS "messageId", l.direction, l.occurred_at AS at, i.occurred_at AS "lastInboundAt"
     FROM conversations c
     JOIN contacts p ON p.id = c.contact_id
     JOIN channel_accounts a ON a.id = c.account_id
     LEFT JOIN messages l ON l.id = ${newest('true')}
     LEFT JOIN messages i ON i.id = ${newest("n.direction = 'inbound'")}
     WHERE a.owner_user_id = $1 AND c.contact_id IN (${parameterList(contactIds, 2)})
     ORDER BY c.id`,
    [owner, ...contactIds],
  );
  return rows.map(({ messageId, direction, at, ...chat }) => ({
    ...chat,
    lastMessage: messageId === null ? null : { id: messageId, direction, at },
  }));
}

/**
 * Without the two fields on manual resolution, which this query doesn't read.
 */
export type TodayDocumentRow = Omit<TodayDocument, 'manuallyResolved' | 'manuallyResolvedAt'>;

export async function readTodayDocuments(
  handle: DatabaseTransaction,
  owner: string,
  contactIds: readonly string[],
): Promise<TodayDocumentRow[]> {
  requireOwner(owner);
  if (contactIds.length === 0) return [];
  // A document counts only if its conversation has the same contact and account. Its message is
  // optional: if that is missing, not outbound or not one for the board, the document stays and
  // `sentAt` is null.
  const { rows } = await handle.query<TodayDocumentRow & { deletedAt: string | null; offer: string }>(
    `SELECT d.id, d.root_id AS "rootId", d.revision, d.number, d.type, d.status,
       d.conversation_id AS "conversationId", d.contact_id AS "contactId", d.created_at AS "createdAt",
       d.message_id AS "messageId", m.occurred_at AS "sentAt", d.deleted_at AS "deletedAt",
       d.valid_until AS "validUntil", d.offer_json AS offer
     FROM workbench_documents d
     JOIN conversations c ON c.id = d.conversation_id AND c.contact_id = d.contact_id
       AND c.account_id = d.account_id
     JOIN channel_accounts a ON a.id = c.account_id
     LEFT JOIN messages m ON m.id = d.message_id AND m.direction = 'outbound' AND ${boardMessage('m')}
     WHERE a.owner_user_id = $1 AND d.owner_user_id = $1 AND d.contact_id IN (${parameterList(contactIds, 2)})`,
    [owner, ...contactIds],
  );
  // The offer is spread over the row, so `revision` and `deleted` come last and can't be replaced
  // by it.
  return rows.map(({ deletedAt, offer, ...row }) => ({
    ...row,
    ...(JSON.parse(offer) as DocumentOffer),
    revision: Number(row.revision),
    deleted: deletedAt !== null,
  }));
}
