import { randomUUID } from 'node:crypto';
import { addressesOf, isAddressOf } from '../../../shared/contacts/chat-address.ts';
import { formerAddress } from '../../../shared/conversations/read-only-chat.ts';
import { cutText } from '../../../shared/text.ts';
import { type Contact, type ContactOrigin, isE164PhoneNumber, type Provider } from '../../../shared/types.ts';
import { linkCustomer } from '../crm/customer-master.ts';
import { updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList, type SqlValue } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now, requireOwner } from '../records.ts';

export const contacts = {
  listContacts,
  contactsOfAnyOwner,
  listContactDetails,
  getContact,
  contactOfAnyOwner,
  getContactByAccountPhone,
  upsertContact,
  updateContactAlias,
  updateContactDetails,
  syncCustomerIdentity,
};

interface ContactRow {
  id: string;
  account_id: string;
  provider_contact_id: string;
  display_name: string;
  alias: string;
  phone: string | null;
  company: string;
  customer_id: string | null;
  crm_contact_id: string | null;
  avatar_url: string | null;
  source: Provider;
  origin: ContactOrigin;
  last_seen_at: string | null;
  created_at: string;
  updated_at: string;
}

export function mapContact(row: ContactRow): Contact {
  return {
    id: row.id,
    accountId: row.account_id,
    providerContactId: row.provider_contact_id,
    displayName: row.display_name,
    alias: row.alias,
    phone: row.phone ?? '',
    company: row.company,
    customerId: row.customer_id,
    crmContactId: row.crm_contact_id,
    avatarUrl: row.avatar_url,
    source: row.source,
    origin: row.origin,
    lastSeenAt: row.last_seen_at,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

async function selectContacts(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<Contact[]> {
  const { rows } = await handle.query<ContactRow>(
    `SELECT c.*, crm.id AS crm_contact_id
     FROM contacts c
     JOIN channel_accounts a ON a.id = c.account_id
     LEFT JOIN crm_contacts crm ON crm.phone = c.phone AND crm.owner_user_id = COALESCE(a.owner_user_id, '')
     WHERE ${condition}
     ORDER BY c.display_name, c.id`,
    params,
  );
  return rows.map(mapContact);
}

/** Without an account those of all the owner's accounts. */
function listContacts(
  handle: DatabaseTransaction,
  accountId: string | null,
  owner: string,
): Promise<Contact[]> {
  const condition = '($1::text IS NULL OR c.account_id = $1) AND a.owner_user_id = $2';
  return selectContacts(handle, condition, [accountId, owner]);
}

function contactsOfAnyOwner(handle: DatabaseTransaction, accountId: string): Promise<Contact[]> {
  return selectContacts(handle, 'c.account_id = $1', [accountId]);
}

/** Who the owner's contacts are, in the order of the list, and nothing more of them. */
async function listContactDetails(
  handle: DatabaseTransaction,
  owner: string,
): Promise<Pick<Contact, 'alias' | 'displayName' | 'phone' | 'company'>[]> {
  requireOwner(owner);
  const { rows } = await handle.query<Pick<Contact, 'alias' | 'displayName' | 'phone' | 'company'>>(
    `SELECT c.alias, c.display_name AS "displayName", COALESCE(c.phone, '') AS phone, c.company
     FROM contacts c JOIN channel_accounts a ON a.id = c.account_id
     WHERE a.owner_user_id = $1 ORDER BY c.display_name, c.id`,
    [owner],
  );
  return rows;
}

async function getContact(handle: DatabaseTransaction, id: string, owner: string): Promise<Contact | null> {
  const [contact] = await selectContacts(handle, 'c.id = $1 AND a.owner_user_id = $2', [id, owner]);
  return contact ?? null;
}

async function contactOfAnyOwner(handle: DatabaseTransaction, id: string): Promise<Contact | null> {
  const [contact] = await selectContacts(handle, 'c.id = $1', [id]);
  return contact ?? null;
}

async function getContactByAccountPhone(
  handle: DatabaseTransaction,
  accountId: string,
  phone: string,
): Promise<Contact | null> {
  const [contact] = await selectContacts(handle, 'c.account_id = $1 AND c.phone = $2', [accountId, phone]);
  return contact ?? null;
}

export interface ChannelContact {
  accountId: string;
  providerContactId: string;
  displayName?: string | undefined;
  phone: string;
  /** Null clears the picture; without the field it stays. */
  avatarUrl?: string | null | undefined;
  source: Provider;
  origin?: ContactOrigin | undefined;
}

/** Stores what a channel or the user says of a contact, and gives the contact. */
async function upsertContact(database: Database, input: ChannelContact): Promise<Contact> {
  if (!isE164PhoneNumber(input.phone)) throw new Error('Invalid E.164 phone number');
  const id = await retryTransaction(database, (transaction) => storeContact(transaction, input));
  await syncCustomerIdentity(database, id);
  return existingContact(database, id);
}

async function storeContact(transaction: DatabaseTransaction, input: ChannelContact): Promise<string> {
  const { accountId, providerContactId, phone, avatarUrl, source, origin = 'whatsapp_sync' } = input;
  const name = cutText(input.displayName?.trim() ?? '', 255);
  const time = dbTime(now());
  const seen = { last_seen_at: time, updated_at: time };
  let known = await findContact(transaction, 'phone', accountId, phone);
  const holder = known ? undefined : await findHolder(transaction, accountId, providerContactId);
  if (holder) {
    if (origin !== 'manual' && origin !== 'crm_import') {
      // The user gave this contact another number, which what the channel tells of the old one doesn't undo.
      await updateRow(transaction, 'contacts', holder.id, { ...seen, phone: holder.phone || phone });
      return holder.id;
    }
    if (isAddressOf(providerContactId, holder.phone ?? '')) known = holder;
    else await releaseAddress(transaction, accountId, [providerContactId]);
  }
  if (known) {
    await updateRow(transaction, 'contacts', known.id, {
      ...seen,
      display_name: name || undefined,
      avatar_url: avatarUrl,
      // Only the channel's own contact list takes a contact over.
      ...(origin === 'whatsapp_sync' && { source, origin }),
    });
    return known.id;
  }
  const newId = randomUUID();
  // Another writer of the same contact makes this fail, and the next attempt finds that contact.
  await transaction.query(
    `INSERT INTO contacts (id, account_id, provider_contact_id, display_name, phone, avatar_url, source, origin,
       last_seen_at, created_at, updated_at)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $9, $9)`,
    [newId, accountId, providerContactId, name || phone, phone, avatarUrl, source, origin, time],
  );
  return newId;
}

/** The number is somebody else's now, for whom a backup's contact with this address would be taken otherwise. */
async function releaseAddress(
  handle: DatabaseTransaction,
  accountId: string,
  addresses: readonly string[],
  present = '',
): Promise<void> {
  const { rows } = await handle.query<Pick<ContactRow, 'id'>>(
    `SELECT id FROM contacts
     WHERE account_id = $1 AND id <> $2 AND provider_contact_id IN (${parameterList(addresses, 3)})`,
    [accountId, present, ...addresses],
  );
  // Each by its id: a write to whoever has the address would have all customers read anew.
  for (const { id } of rows) {
    await handle.query(
      `UPDATE contacts SET provider_contact_id = CONCAT('${formerAddress}', id)
       WHERE id = $1 AND provider_contact_id IN (${parameterList(addresses, 2)})`,
      [id, ...addresses],
    );
  }
}

/** Who writes from an address whose number no contact has: the one whose chat it is or was, or whose first address. */
async function findHolder(
  transaction: DatabaseTransaction,
  accountId: string,
  address: string,
): Promise<Pick<ContactRow, 'id' | 'phone'> | undefined> {
  for (const table of ['conversations', 'conversation_history_links']) {
    const { rows } = await transaction.query<Pick<ContactRow, 'id' | 'phone'>>(
      `SELECT contacts.id, contacts.phone FROM ${table} chat JOIN contacts ON contacts.id = chat.contact_id
       WHERE chat.account_id = $1 AND chat.provider_conversation_id = $2`,
      [accountId, address],
    );
    if (rows[0]) return rows[0];
  }
  return findContact(transaction, 'provider_contact_id', accountId, address);
}

async function findContact(
  transaction: DatabaseTransaction,
  column: 'phone' | 'provider_contact_id',
  accountId: string,
  value: string,
): Promise<Pick<ContactRow, 'id' | 'phone'> | undefined> {
  const { rows } = await transaction.query<Pick<ContactRow, 'id' | 'phone'>>(
    `SELECT id, phone FROM contacts WHERE account_id = $1 AND ${column} = $2`,
    [accountId, value],
  );
  return rows[0];
}

async function updateContactAlias(
  database: Database,
  id: string,
  owner: string,
  alias: string,
): Promise<Contact | null> {
  requireOwner(owner);
  return changeContact(database, id, owner, 'alias = $4', [cutText(alias, 160)]);
}

/**
 * The chats with the contact stay with it; a new number gets its own when it is first written to. A phone that another
 * contact of the account has is the engine's unique violation.
 */
async function updateContactDetails(
  database: Database,
  id: string,
  owner: string,
  details: { phone: string; company: string },
): Promise<Contact | null> {
  const { phone, company } = details;
  // Who never gave a name goes by the number. MySQL would compare with the new one further behind.
  const change =
    'display_name = CASE WHEN display_name = phone THEN $4 ELSE display_name END, phone = $4, company = $5';
  const contact = await changeContact(database, id, owner, change, [phone, cutText(company, 200)]);
  if (!contact) return null;
  await releaseAddress(database, contact.accountId, addressesOf(phone), id);
  if (contact.crmContactId) return contact;
  await moveCrmContact(database, id, owner, phone);
  return getContact(database, id, owner);
}

/** The owner's list knows the person by the new number, unless another contact still has the old one. */
async function moveCrmContact(
  handle: DatabaseTransaction,
  id: string,
  owner: string,
  phone: string,
): Promise<void> {
  await handle.query(
    `UPDATE crm_contacts SET phone = $3 WHERE owner_user_id = $2 AND source_contact_id = $1 AND phone NOT IN (
       SELECT contacts.phone FROM contacts JOIN channel_accounts account ON account.id = contacts.account_id
       WHERE account.owner_user_id = $2 AND contacts.phone IS NOT NULL)`,
    [id, owner, phone],
  );
}

async function changeContact(
  database: Database,
  id: string,
  owner: string,
  change: string,
  values: string[],
): Promise<Contact | null> {
  if (!(await getContact(database, id, owner))) return null;
  await database.query(
    `UPDATE contacts SET updated_at = $3, ${change}
     WHERE id = $1 AND account_id IN (SELECT id FROM channel_accounts WHERE owner_user_id = $2)`,
    [id, owner, dbTime(now()), ...values],
  );
  await syncCustomerIdentity(database, id);
  return getContact(database, id, owner);
}

/** Joins the contact to the customer of its phone; runs after each change of its names or phone. */
function syncCustomerIdentity(database: Database, id: string): Promise<string | null> {
  return retryTransaction(database, async (transaction) => {
    await transaction.query('SELECT id FROM contacts WHERE id = $1 FOR UPDATE', [id]);
    return linkCustomer(transaction, id);
  });
}

async function existingContact(handle: DatabaseTransaction, id: string): Promise<Contact> {
  const contact = await contactOfAnyOwner(handle, id);
  if (!contact) throw new Error('Contact not found');
  return contact;
}
