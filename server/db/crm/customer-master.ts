import { phoneForms } from '../../../shared/contacts/chat-address.ts';
import {
  type CustomerGroup,
  type IdentityContact,
  type PendingIdentity,
  planCustomerMerges,
} from '../../../shared/crm/customer-identity.ts';
import { cutText } from '../../../shared/text.ts';
import { insertIfAbsent, updateRow, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { parameterList, type SqlValue } from '../engine/parameter-values.ts';
import { parseJsonArray } from '../records.ts';
import { stableId } from './stable-id.ts';

// Customers are shared by all owners, one for each phone number.

interface CustomerRow {
  id: string;
  name: string;
  company: string;
  aliases_json: string;
  first_seen_at: string;
  last_seen_at: string;
  created_source: string;
}

interface ContactRow {
  id: string;
  account_id: string;
  phone: string | null;
  display_name: string;
  alias: string;
  company: string;
  created_at: string;
  last_seen_at: string | null;
  updated_at: string;
  origin: string;
  customer_id: string | null;
}

interface LinkedContact extends IdentityContact {
  customerId: string | null;
}

/**
 * Joins the contact to the customer of its phone and gives the customer's id; null for a contact without a usable
 * phone, which is noted as pending. The row of the customer stays locked, so contact and conversation, where they
 * are to be locked, come first. `seenAt` is when the customer was last in touch, as far as the caller knows.
 */
export async function linkCustomer(
  transaction: DatabaseTransaction,
  contactId: string,
  seenAt = '',
): Promise<string | null> {
  const [contact] = await readContacts(transaction, 'WHERE id = $1', [contactId]);
  if (!contact) return null;
  const { groups, pending } = planCustomerMerges([contact]);
  const own = groups[0];
  if (!own) {
    await setCustomer(transaction, contact, null);
    await notePending(transaction, pending);
    return null;
  }
  const customerId = (await findCustomer(transaction, own.phone)) ?? stableId(own.phone);
  // A contact that is linked already proves that the row exists, which spares each message a write.
  if (contact.customerId !== customerId) await createCustomer(transaction, customerId, own);
  // By the id, as it is written: MySQL would lock the phone first, and wait for whoever holds the row and wants the phone.
  const { rows } = await transaction.query<CustomerRow>(
    `SELECT id, name, company, aliases_json, first_seen_at, last_seen_at, created_source
     FROM customers WHERE id = $1 FOR UPDATE`,
    [customerId],
  );
  const customer = rows[0];
  if (!customer) throw new Error(`The customer of contact ${contactId} is missing`);
  await mergeIntoCustomer(transaction, customer, own, { displayName: contact.name, seenAt });
  await setCustomer(transaction, contact, customer.id);
  return customer.id;
}

/** The contacts as the identity rules see them, cut to what the customer's columns hold. */
export async function readContacts(
  transaction: DatabaseTransaction,
  filter: string,
  params: readonly SqlValue[] = [],
): Promise<LinkedContact[]> {
  const { rows } = await transaction.query<ContactRow>(
    `SELECT id, account_id, phone, display_name, alias, company, created_at, last_seen_at, updated_at, origin,
       customer_id
     FROM contacts ${filter}`,
    params,
  );
  return rows.map((row) => ({
    id: row.id,
    accountId: row.account_id,
    phone: row.phone && cutText(row.phone, 255),
    name: cutText(row.display_name, 255),
    alias: row.alias,
    company: row.company,
    createdAt: row.created_at,
    lastSeenAt: row.last_seen_at && row.last_seen_at > row.updated_at ? row.last_seen_at : row.updated_at,
    origin: row.origin,
    customerId: row.customer_id,
  }));
}

/** The customer whose number has another form. Of two from before, all come to the same. */
async function findCustomer(transaction: DatabaseTransaction, phone: string): Promise<string | undefined> {
  const ids = phoneForms(phone)
    .sort()
    .map((form) => stableId(form));
  if (ids.length === 1) return undefined;
  const { rows } = await transaction.query<{ id: string }>(
    `SELECT id FROM customers WHERE id IN (${parameterList(ids, 1)})`,
    ids,
  );
  return ids.find((id) => rows.some((row) => row.id === id));
}

async function createCustomer(
  transaction: DatabaseTransaction,
  id: string,
  own: CustomerGroup,
): Promise<void> {
  await insertIfAbsent(transaction, 'customers', {
    id,
    phone_e164: own.phone,
    name: own.name,
    company: own.company,
    aliases_json: JSON.stringify(own.aliases),
    first_seen_at: databaseTimestamp(own.firstSeenAt),
    last_seen_at: databaseTimestamp(own.lastSeenAt),
    created_source: own.createdSource,
  });
}

/** The contact seen last names the customer, the one created first says where the customer came from. */
async function mergeIntoCustomer(
  transaction: DatabaseTransaction,
  customer: CustomerRow,
  own: CustomerGroup,
  { displayName, seenAt }: { displayName: string; seenAt: string },
): Promise<void> {
  const latest = own.lastSeenAt >= customer.last_seen_at;
  const earliest = own.firstSeenAt < customer.first_seen_at;
  const name = latest ? own.name : customer.name;
  const company = own.company && (latest || !customer.company) ? own.company : customer.company;
  const known = parseJsonArray<string>(customer.aliases_json);
  const aliases = new Set([...known, customer.name, own.name, displayName]);
  aliases.delete(name);
  aliases.delete('');
  const merged = {
    name,
    company,
    aliases_json: JSON.stringify([...aliases].sort()),
    first_seen_at: earliest ? own.firstSeenAt : customer.first_seen_at,
    last_seen_at: [customer.last_seen_at, own.lastSeenAt, seenAt].sort().at(-1) ?? '',
    created_source: earliest ? own.createdSource : customer.created_source,
  };
  // Every message comes by here, and most bring nothing new.
  const columns = Object.keys(merged) as (keyof typeof merged)[];
  if (columns.every((column) => merged[column] === customer[column])) return;
  await updateRow(transaction, 'customers', customer.id, {
    ...merged,
    first_seen_at: databaseTimestamp(merged.first_seen_at),
    last_seen_at: databaseTimestamp(merged.last_seen_at),
  });
}

/** Writes the contact only when its customer changes: others may have locked it and wait for the customer. */
async function setCustomer(
  transaction: DatabaseTransaction,
  contact: LinkedContact,
  customerId: string | null,
): Promise<void> {
  if (contact.customerId === customerId) return;
  await transaction.query('UPDATE contacts SET customer_id = $1 WHERE id = $2', [customerId, contact.id]);
  await transaction.query('DELETE FROM customer_identity_pending WHERE contact_id = $1', [contact.id]);
  if (!contact.customerId || !customerId) return;
  // The number was corrected. What happened stays with the person, whom the account knew by the old one alone, unless it has
  // had them twice.
  await transaction.query(
    `UPDATE followup_events SET customer_id = $1 WHERE customer_id = $2 AND account_id = $3
       AND NOT EXISTS (SELECT id FROM contacts WHERE customer_id = $2 AND account_id = $3)`,
    [customerId, contact.customerId, contact.accountId],
  );
}

async function notePending(transaction: DatabaseTransaction, pending: PendingIdentity[]): Promise<void> {
  const now = databaseTimestamp(new Date());
  for (const { contactId, phone, reason } of pending) {
    await upsert(
      transaction,
      'customer_identity_pending',
      { contact_id: contactId, raw_phone: phone, reason, created_at: now, updated_at: now },
      ['contact_id'],
      ['raw_phone', 'reason', 'updated_at'],
    );
  }
}
