import type {
  CustomerDocument,
  CustomerMessage,
  TimelineCursor,
} from '../../../shared/crm/customer-timeline.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList, type SqlValue } from '../engine/parameter-values.ts';
import { dbTime, requireOwner, type Stored, toBoolean } from '../records.ts';

/** One customer's messages, documents and newest analysis, on all accounts of the owner. */
export const customerHistory = {
  readCustomerMessages,
  readTimelineMessages,
  countCustomerMessages,
  readCustomerDocuments,
  readLatestAnalysis,
};

/** One more than a page holds, which tells whether there is another. */
const MESSAGES_READ = 21;

/** What `$1` is the owner and `$2` the customer of, from the row under the alias on. */
const ofCustomer = (alias: string) => `
  JOIN conversations c ON c.id = ${alias}.conversation_id
  JOIN contacts p ON p.id = c.contact_id AND p.account_id = c.account_id
  JOIN channel_accounts a ON a.id = c.account_id
  WHERE a.owner_user_id = $1 AND p.customer_id = $2`;

type MessageRow = Stored<Omit<CustomerMessage, 'accountName'>, 'imported'> & { type: string };
export type StoredMessage = Omit<CustomerMessage, 'accountName'>;

/** The newest first. */
function readCustomerMessages(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
): Promise<StoredMessage[]> {
  return selectMessages(handle, owner, customerId, { order: 'DESC' });
}

/** In the order of the timeline, from the entry on that the last page ended with. */
function readTimelineMessages(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
  cursor: TimelineCursor | null,
): Promise<StoredMessage[]> {
  if (!cursor) return selectMessages(handle, owner, customerId, { order: 'ASC' });
  const { at, id } = cursor;
  if (id.startsWith('message:')) {
    const after = '(m.occurred_at < $1 OR (m.occurred_at = $1 AND m.id > $2))';
    const place = [dbTime(at), id.slice('message:'.length)];
    return selectMessages(handle, owner, customerId, { order: 'ASC', after, place });
  }
  // At one time notes stand before messages, and messages before documents.
  const after = `m.occurred_at ${id < 'message:' ? '<=' : '<'} $1`;
  return selectMessages(handle, owner, customerId, { order: 'ASC', after, place: [dbTime(at)] });
}

interface MessageChoice {
  /** Of the ids of messages from the same moment. */
  order: 'ASC' | 'DESC';
  after?: string;
  /** What `after` names. */
  place?: readonly SqlValue[];
}

async function selectMessages(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
  { order, after = 'true', place = [] }: MessageChoice,
): Promise<StoredMessage[]> {
  const chats = await readChats(handle, owner, customerId);
  if (chats.length === 0) return [];
  const { rows } = await handle.query<MessageRow>(
    `SELECT m.id, m.account_id AS "accountId", m.conversation_id AS "conversationId", m.direction, m.body,
       m.message_type AS type, m.status, m.occurred_at AS at, m.imported
     FROM messages m
     WHERE ${after} AND m.conversation_id IN (${parameterList(chats, place.length + 1)}) AND m.revoked_at IS NULL
     ORDER BY m.occurred_at DESC, m.id ${order} LIMIT ${MESSAGES_READ}`,
    [...place, ...chats],
  );
  return rows.map(({ type, ...row }) => ({
    ...row,
    body: row.body || `（${type}）`,
    imported: toBoolean(row.imported),
  }));
}

async function countCustomerMessages(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
): Promise<number> {
  const chats = await readChats(handle, owner, customerId);
  if (chats.length === 0) return 0;
  const { rows } = await handle.query<{ total: number | string }>(
    `SELECT COUNT(*) AS total FROM messages
     WHERE conversation_id IN (${parameterList(chats, 1)}) AND revoked_at IS NULL`,
    chats,
  );
  return Number(rows[0]?.total);
}

/** Messages are looked for in these: joined to all of it, a table that was never counted may be read for each chat. */
async function readChats(handle: DatabaseTransaction, owner: string, customerId: string): Promise<string[]> {
  requireOwner(owner);
  const { rows } = await handle.query<{ id: string }>(
    `SELECT c.id FROM contacts p
     JOIN conversations c ON c.contact_id = p.id AND c.account_id = p.account_id
     JOIN channel_accounts a ON a.id = c.account_id
     WHERE p.customer_id = $2 AND a.owner_user_id = $1`,
    [owner, customerId],
  );
  return rows.map(({ id }) => id);
}

export type StoredDocument = Omit<CustomerDocument, 'accountName'> & { rootId: string; revision: number };

/** Those that were not deleted, the newest first. */
async function readCustomerDocuments(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
): Promise<StoredDocument[]> {
  requireOwner(owner);
  const { rows } = await handle.query<StoredDocument>(
    `SELECT d.id, d.account_id AS "accountId", d.conversation_id AS "conversationId", d.number, d.type, d.status,
       d.created_at AS at, d.root_id AS "rootId", d.revision, d.currency, d.total AS amount,
       d.valid_until AS "validUntil"
     FROM workbench_documents d ${ofCustomer('d')} AND d.owner_user_id = $1 AND d.contact_id = c.contact_id
       AND d.deleted_at IS NULL
     ORDER BY d.created_at DESC, d.id`,
    [owner, customerId],
  );
  return rows.map((document) => ({ ...document, revision: Number(document.revision) }));
}

/** What a model last made of the customer's conversations, as it is stored. */
async function readLatestAnalysis(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
): Promise<{ conversationId: string; result: string } | undefined> {
  requireOwner(owner);
  const { rows } = await handle.query<{ conversationId: string; result: string }>(
    `SELECT s.conversation_id AS "conversationId", s.result_json AS result
     FROM conversation_ai_state s ${ofCustomer('s')} AND s.owner_user_id = $1 AND s.result_json IS NOT NULL
     ORDER BY s.updated_at DESC LIMIT 1`,
    [owner, customerId],
  );
  return rows[0];
}
