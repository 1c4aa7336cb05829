import { randomUUID } from 'node:crypto';
import {
  isAddressOf,
  isHiddenAddress,
  isNameless,
  phoneForms,
  phoneOfAddress,
} from '../../../shared/contacts/chat-address.ts';
import type { ContactDetails } from '../../../shared/contacts/contact-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { cutText } from '../../../shared/text.ts';
import { type Contact, type ContactOrigin, isE164PhoneNumber, type Provider } from '../../../shared/types.ts';
import { linkCustomer } from '../crm/customer-master.ts';
import { recordPastFacts } from '../crm/followup-facts.ts';
import { insertRow, updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now, requireOwner } from '../records.ts';
import { findCrmEntries, moveCrmEntry } from './crm-entries.ts';
import {
  findAddressHolder,
  findNumberHolder,
  isAddressOfAnother,
  type NumberHolder,
  takeAddresses,
  takeNumber,
} from './number-holder.ts';

export const contacts = {
  listContacts,
  contactsOfAnyOwner,
  listContactDetails,
  getContact,
  contactOfAnyOwner,
  getContactByAccountPhone,
  getContactByAddress,
  isAddressOfAnother,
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
  profile_name: string;
  typed_name: string;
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
    profileName: row.profile_name,
    typedName: row.typed_name,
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
  const { rows } = await handle.query<ContactRow & { owner: string }>(
    `SELECT c.*, COALESCE(a.owner_user_id, '') AS owner, crm.id AS crm_contact_id
     FROM contacts c
     JOIN channel_accounts a ON a.id = c.account_id
     LEFT JOIN crm_contacts crm ON crm.phone = c.phone AND crm.owner_user_id = COALESCE(a.owner_user_id, '')
     WHERE ${condition}
     ORDER BY c.display_name, c.id`,
    params,
  );
  // The entry of a number with two forms may have been made of the other one.
  const unlisted = rows.filter((row) => !row.crm_contact_id && phoneForms(row.phone ?? '').length > 1);
  const phones = unlisted.map(({ phone }) => phone ?? '');
  const entries = await findCrmEntries(handle, unlisted[0]?.owner ?? '', phones);
  for (const row of unlisted) row.crm_contact_id = entries.get(row.phone ?? '')?.id ?? null;
  return rows.map(mapContact);
}

/** Without an account those of all the owner's accounts. */
function listContacts(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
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

async function getContact(handle: DatabaseTransaction, owner: string, id: string): Promise<Contact | null> {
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
  const holder = await findNumberHolder(handle, accountId, phone);
  return holder ? contactOfAnyOwner(handle, holder.id) : null;
}

/** Whose chat is at the address, or whose first it was. */
async function getContactByAddress(
  handle: DatabaseTransaction,
  accountId: string,
  address: string,
): Promise<Contact | null> {
  const holder = await findAddressHolder(handle, accountId, address);
  return holder ? contactOfAnyOwner(handle, holder.id) : null;
}

export interface ChannelContact {
  accountId: string;
  /** Left out for a number of which no channel was asked. */
  providerContactId?: string | undefined;
  displayName?: string | undefined;
  /** Only what the contact calls itself. */
  profileName?: string | undefined;
  /** Under which the user adds the contact by hand. */
  typedName?: string | undefined;
  /** Null for somebody who hides it, and is known by the address alone. */
  phone: string | null;
  /** Null clears the picture; without the field it stays. */
  avatarUrl?: string | null | undefined;
  source: Provider;
  origin?: ContactOrigin | undefined;
}

/** Stores what a channel or the user says of a contact, and gives the contact. */
async function upsertContact(database: Database, input: ChannelContact): Promise<Contact> {
  const { phone, providerContactId = '' } = input;
  const isKnown = phone === null ? isHiddenAddress(providerContactId) : isE164PhoneNumber(phone);
  if (!isKnown) throw new Error('Invalid E.164 phone number');
  const id = await retryTransaction(database, (transaction) => storeContact(transaction, input));
  await syncCustomerIdentity(database, id);
  return existingContact(database, id);
}

async function storeContact(transaction: DatabaseTransaction, input: ChannelContact): Promise<string> {
  const { accountId, providerContactId: address, phone, avatarUrl, source, origin = 'whatsapp_sync' } = input;
  const names = [input.displayName, input.profileName, input.typedName];
  const [name = '', profileName = '', typedName = ''] = names.map((given = '') => cutText(given.trim(), 255));
  const isTyped = origin === 'manual' || origin === 'crm_import';
  const time = dbTime(now());
  const seen = { last_seen_at: time, updated_at: time };
  // What the channel makes of a number says better than the user whose it is.
  const known = await findNumberHolder(transaction, accountId, phoneOfAddress(address ?? ''), phone ?? '');
  if (known) {
    const better = address !== known.address && isBetterKnown(address, known) ? address : undefined;
    // Of a customer who was stored twice in earlier times, the other contact may have a new number, and still this address.
    if (better) await takeAddresses(transaction, accountId, known.id, [better]);
    await updateRow(transaction, 'contacts', known.id, {
      ...seen,
      display_name: name || undefined,
      profile_name: profileName || undefined,
      typed_name: typedName || undefined,
      avatar_url: avatarUrl,
      provider_contact_id: better,
      // Only the channel's own contact list takes a contact over.
      ...(origin === 'whatsapp_sync' && { source, origin }),
    });
    return known.id;
  }
  const holder = address && !isTyped && (await findAddressHolder(transaction, accountId, address));
  if (holder) {
    await updateRow(transaction, 'contacts', holder.id, {
      ...seen,
      // The user gave this contact another number, which what the channel tells of the old one doesn't undo.
      phone: holder.phone || phone,
      ...(phone === null && { display_name: name || undefined, profile_name: profileName || undefined }),
    });
    return holder.id;
  }
  const newId = randomUUID();
  if (isTyped && phone) await takeNumber(transaction, accountId, newId, phone);
  // Another writer of the same contact makes this fail, and the next attempt finds that contact.
  await insertRow(transaction, 'contacts', {
    id: newId,
    account_id: accountId,
    provider_contact_id: address ?? phone,
    display_name: name || phone || address,
    profile_name: profileName,
    typed_name: typedName,
    phone,
    avatar_url: avatarUrl,
    source,
    origin,
    ...seen,
    created_at: time,
  });
  return newId;
}

/** The contact had no address yet, or one that was made of the number as people dial it. */
function isBetterKnown(address = '', { phone, address: first }: NumberHolder): boolean {
  if (!phone || !isAddressOf(address, phone)) return false;
  return isE164PhoneNumber(first) || isAddressOf(first, phone);
}

async function updateContactAlias(
  database: Database,
  owner: string,
  id: string,
  alias: string,
): Promise<Contact | null> {
  requireOwner(owner);
  if (!(await getContact(database, owner, id))) return null;
  await updateRow(database, 'contacts', id, { alias: cutText(alias, 160), updated_at: dbTime(now()) });
  await syncCustomerIdentity(database, id);
  return getContact(database, owner, id);
}

/** The chats with the contact stay with it; a new number gets its own when it is first written to. */
async function updateContactDetails(
  database: Database,
  owner: string,
  id: string,
  details: ContactDetails,
): Promise<Contact | null> {
  const { phone } = details;
  const isKnown = await retryTransaction(database, async (transaction) => {
    await transaction.query('SELECT id FROM contacts WHERE id = $1 FOR UPDATE', [id]);
    const contact = await getContact(transaction, owner, id);
    if (!contact) return false;
    const holder = await findNumberHolder(transaction, contact.accountId, phone);
    if (holder && holder.id !== id) throw phoneTaken();
    await updateRow(transaction, 'contacts', id, {
      ...details,
      // Who never gave a name goes by the number.
      display_name: isNameless(contact) ? phone : undefined,
      updated_at: dbTime(now()),
    });
    if (phone !== contact.phone) {
      await takeNumber(transaction, contact.accountId, id, phone);
      if (contact.phone) await moveCrmEntry(transaction, owner, contact.phone, phone);
    }
    // In one go: whoever gets the old number must not find this contact's customer still there.
    const customerId = await linkCustomer(transaction, id);
    if (customerId && !contact.customerId) await recordPastFacts(transaction, customerId, id);
    return true;
  });
  return isKnown ? getContact(database, owner, id) : null;
}

export function phoneTaken(): DomainError {
  return new DomainError('CONTACT_PHONE_EXISTS', 409, '这个账号中已有相同电话号码，请先核对联系人');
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
