import { randomUUID } from 'node:crypto';
import type { ExternalContact } from '../../../shared/contacts/contact-inputs.ts';
import { cutText } from '../../../shared/text.ts';
import type { Contact, CrmContact } from '../../../shared/types.ts';
import { channelAccounts } from '../accounts/channel-accounts.ts';
import { upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now } from '../records.ts';
import { contacts } from './contacts.ts';
import { findCrmEntries } from './crm-entries.ts';

/** An owner's list of customers: one entry for each phone number, which outlives the account that it was added from. */
export const crmContacts = {
  listCrmContacts,
  getCrmContact,
  createCrmContact,
  upsertExternalCrmContact,
};

function listCrmContacts(handle: DatabaseTransaction, owner: string): Promise<CrmContact[]> {
  return select(handle, owner, 'TRUE', []);
}

async function getCrmContact(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<CrmContact | null> {
  const [found] = await select(handle, owner, 'id = $2', [id]);
  return found ?? null;
}

async function select(
  handle: DatabaseTransaction,
  owner: string,
  condition: string,
  params: readonly SqlValue[],
): Promise<CrmContact[]> {
  const { rows } = await handle.query<CrmContact>(
    `SELECT id, phone, name, source, source_contact_id AS "sourceContactId", created_at AS "createdAt"
     FROM crm_contacts
     WHERE ${condition} AND owner_user_id = $1
     ORDER BY created_at DESC`,
    [owner, ...params],
  );
  return rows;
}

/**
 * Adds the channel contact, or gives the entry of its phone the contact's name. Here and below the owner is null where the
 * account is nobody's.
 */
async function createCrmContact(
  handle: DatabaseTransaction,
  owner: string | null,
  contactId: string,
): Promise<CrmContact> {
  const { phone, displayName: name, source } = await existingContact(handle, owner, contactId);
  return push(handle, owner, { phone, name, source, sourceContactId: contactId }, ['name']);
}

/** Adds what the CRM knows under this phone, or hands the phone's entry over to the CRM. */
async function upsertExternalCrmContact(
  handle: DatabaseTransaction,
  owner: string | null,
  contactId: string,
  { phone, name, id }: ExternalContact,
): Promise<CrmContact> {
  await existingContact(handle, owner, contactId);
  const entry = { phone, name, source: 'velmora_crm', sourceContactId: id } as const;
  return push(handle, owner, entry, ['name', 'source', 'source_contact_id']);
}

async function existingContact(
  handle: DatabaseTransaction,
  owner: string | null,
  id: string,
): Promise<Contact> {
  const contact = await contacts.contactOfAnyOwner(handle, id);
  const account = contact && (await channelAccounts.accountOfAnyOwner(handle, contact.accountId));
  if (!account || account.ownerUserId !== owner) throw new Error('Contact not found');
  return contact;
}

async function push(
  handle: DatabaseTransaction,
  ownerOrNull: string | null,
  entry: Omit<CrmContact, 'id' | 'createdAt'>,
  changes: ('name' | 'source' | 'source_contact_id')[],
): Promise<CrmContact> {
  if (!entry.phone) throw new Error('Invalid E.164 phone number');
  const owner = ownerOrNull ?? '';
  const known = await findCrmEntries(handle, owner, [entry.phone]);
  const phone = known.get(entry.phone)?.phone ?? entry.phone;
  const row = {
    id: randomUUID(),
    owner_user_id: owner,
    phone,
    name: cutText(entry.name, 255),
    source: entry.source,
    source_contact_id: entry.sourceContactId,
    created_at: dbTime(now()),
  };
  await upsert(handle, 'crm_contacts', row, ['owner_user_id', 'phone'], changes);
  const [stored] = await select(handle, owner, 'phone = $2', [phone]);
  if (!stored) throw new Error('CRM contact was not persisted');
  return stored;
}
