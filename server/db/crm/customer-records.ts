import type { TodayConversation } from '../../../shared/coach/today-board.ts';
import type { CustomerFacts } from '../../../shared/crm/crm-customer.ts';
import type { CurrentSalesRecord } from '../../../shared/crm/sales-records.ts';
import type { Conversation, Message } from '../../../shared/types.ts';
import { readTodayConversations, readTodayDocuments, type TodayDocumentRow } from '../coach/today-rows.ts';
import { listContactConversations } from '../conversations/conversations.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { requireOwner } from '../records.ts';
import { type MessageWindow, readCustomerEvents, readCustomerTasks } from './customer-facts.ts';
import { type CustomerContactRow, customersOf, selectContacts } from './customer-repository.ts';
import { latestSales } from './customer-sales-repository.ts';
import {
  readRecentNotices,
  readSentQuotations,
  readTellingMessages,
  type SentQuotation,
  type TellingMessage,
} from './overview-rows.ts';

/** What a person noted on a contact. */
export interface ContactNotes {
  id: string;
  accountId: string;
  customerId: string | null;
  stage: string | null;
  blocker: string | null;
  name: string;
  alias: string;
  updatedAt: string;
}

/** All that lists, figures and the day's work ask of some customers, and of contacts who are none. */
export interface CustomerRecords {
  facts: CustomerFacts;
  /** The one changed last first. */
  contacts: readonly ContactNotes[];
  conversations: readonly Conversation[];
  /** Of the newest messages those that may be automatic notices. */
  notices: readonly Pick<Message, 'conversationId' | 'body'>[];
  /** Those that may tell of a sale, the oldest first. */
  messages: readonly TellingMessage[];
  quotations: readonly SentQuotation[];
  sales: readonly CurrentSalesRecord[];
  today: { conversations: readonly TodayConversation[]; documents: readonly TodayDocumentRow[] };
}

export const customerRecords = { listCustomerIds, readCustomerRecords };

/** Each customer once, and the contacts who are none. */
async function listCustomerIds(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
): Promise<string[]> {
  requireOwner(owner);
  const { rows: known } = await handle.query<{ id: string }>(
    `SELECT DISTINCT COALESCE(p.customer_id, p.id) AS id
     FROM contacts p JOIN channel_accounts a ON a.id = p.account_id
     WHERE a.owner_user_id = $1 AND ($2::text IS NULL OR a.id = $2)`,
    [owner, accountId],
  );
  // Somebody wrote from a number that is no contact's any more.
  const { rows: former } = await handle.query<{ id: string; eventId: string | null }>(
    `SELECT k.id, (
         SELECT e.id FROM followup_events e JOIN channel_accounts a ON a.id = e.account_id
         WHERE e.customer_id = k.id AND a.owner_user_id = $1 AND ($2::text IS NULL OR a.id = $2) LIMIT 1
       ) AS "eventId"
     FROM customers k
     WHERE k.id NOT IN (
       SELECT p.customer_id FROM contacts p JOIN channel_accounts a ON a.id = p.account_id
       WHERE p.customer_id IS NOT NULL AND a.owner_user_id = $1 AND ($2::text IS NULL OR a.id = $2))`,
    [owner, accountId],
  );
  return [...known, ...former.filter(({ eventId }) => eventId)].map(({ id }) => id);
}

const keyOf = ({ id, customer_id }: Pick<CustomerContactRow, 'id' | 'customer_id'>) => customer_id ?? id;

/**
 * The ids are those of customers, and of contacts who are none. A few short statements for any number of customers, one after the other, so that on the embedded engine a message that
 * comes in waits for one of them only. Whoever shares a conversation with them comes along: its number was corrected.
 */
async function readCustomerRecords(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  ids: readonly string[],
  window: MessageWindow,
): Promise<CustomerRecords> {
  const rows = await selectContacts(handle, owner, accountId, ids);
  const contactIds = rows.map(({ id }) => id);
  const conversations = await listContactConversations(handle, owner, contactIds);
  const events = await readCustomerEvents(handle, owner, accountId, ids, window);
  const chatIds = new Set(conversations.map(({ id }) => id));
  const elsewhere = events.flatMap(({ conversationId }) =>
    conversationId && !chatIds.has(conversationId) ? conversationId : [],
  );
  const others = await readPartners(handle, owner, [...new Set(elsewhere)]);
  const missing = new Set([...rows, ...others].map(keyOf).filter((id) => !ids.includes(id)));
  if (missing.size > 0) {
    return readCustomerRecords(handle, owner, accountId, [...ids, ...missing], window);
  }
  return {
    facts: {
      customers: customersOf(rows),
      events,
      tasks: await readCustomerTasks(handle, owner, contactIds),
    },
    contacts: rows.map(notesOf),
    conversations,
    notices: await readRecentNotices(handle, owner, [...chatIds]),
    messages: await readTellingMessages(handle, owner, [...chatIds]),
    quotations: await readSentQuotations(handle, owner, contactIds),
    sales: await latestSales(handle, owner, { accountId, customerIds: ids }),
    today: {
      conversations: await readTodayConversations(handle, owner, contactIds),
      documents: await readTodayDocuments(handle, owner, contactIds),
    },
  };
}

/** Who these conversations are with today. */
async function readPartners(handle: DatabaseTransaction, owner: string, conversationIds: readonly string[]) {
  if (conversationIds.length === 0) return [];
  const { rows } = await handle.query<Pick<CustomerContactRow, 'id' | 'customer_id'>>(
    `SELECT p.id, p.customer_id FROM conversations c
     JOIN contacts p ON p.id = c.contact_id
     JOIN channel_accounts a ON a.id = c.account_id
     WHERE a.owner_user_id = $1 AND c.id IN (${parameterList(conversationIds, 2)})`,
    [owner, ...conversationIds],
  );
  return rows;
}

function notesOf(row: CustomerContactRow): ContactNotes {
  return {
    id: row.id,
    accountId: row.account_id,
    customerId: row.customer_id,
    stage: row.client_stage_override,
    blocker: row.client_blocker,
    name: row.display_name,
    alias: row.alias,
    updatedAt: row.updated_at,
  };
}
