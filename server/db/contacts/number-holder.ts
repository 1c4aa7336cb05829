import {
  addressesOf,
  addressForms,
  phoneForms,
  phoneOfAddress,
} from '../../../shared/contacts/chat-address.ts';
import { formerAddress } from '../../../shared/conversations/read-only-chat.ts';
import type { Conversation } from '../../../shared/types.ts';
import { updateRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';

/*
 * Whose number is this? On an account it belongs to the contact who has it now, however it is written. One that nobody has
 * any more stays with the contact whose chat is or was at its address. Contacts, chats, the links to removed ones and the
 * merging of backups all ask here.
 */

export interface NumberHolder {
  id: string;
  phone: string | null;
  /** The first by which the channel knew the contact. */
  address: string;
}

/** The contact who has the number; of several numbers, and of the two ways to write one, the first that somebody has. */
export async function findNumberHolder(
  handle: DatabaseTransaction,
  accountId: string,
  ...phones: string[]
): Promise<NumberHolder | undefined> {
  const forms = phones.filter(Boolean).flatMap(phoneForms);
  if (forms.length === 0) return undefined;
  const { rows } = await handle.query<NumberHolder & { phone: string }>(
    `SELECT id, phone, provider_contact_id AS address FROM contacts
     WHERE account_id = $1 AND phone IN (${parameterList(forms, 2)})`,
    [accountId, ...forms],
  );
  return rows.sort((a, b) => forms.indexOf(a.phone) - forms.indexOf(b.phone))[0];
}

/** The number at the address; where that hides it, the one that the channel has told. */
export async function findNumberAt(
  handle: DatabaseTransaction,
  accountId: string,
  address: string,
): Promise<string | undefined> {
  const phone = phoneOfAddress(address);
  if (phone) return phone;
  const { rows } = await handle.query<{ phone: string }>(
    'SELECT phone FROM hidden_addresses WHERE account_id = $1 AND address = $2',
    [accountId, address],
  );
  return rows[0]?.phone;
}

/**
 * Whether what is written in the chat would reach somebody else on its account. Who was stored twice in earlier times, once in each
 * form of the number, has it as both.
 */
export async function isAddressOfAnother(
  handle: DatabaseTransaction,
  {
    accountId,
    contactId,
    providerConversationId,
  }: Pick<Conversation, 'accountId' | 'contactId' | 'providerConversationId'>,
): Promise<boolean> {
  const phone = await findNumberAt(handle, accountId, providerConversationId);
  if (!phone) return false;
  const forms = phoneForms(phone);
  const { rows } = await handle.query<{ id: string }>(
    `SELECT id FROM contacts WHERE account_id = $1 AND phone IN (${parameterList(forms, 2)})`,
    [accountId, ...forms],
  );
  return rows.length > 0 && !rows.some(({ id }) => id === contactId);
}

/** What has an address, the column that holds it, and the one that says whose it is. Contacts are locked before chats. */
export const addressed = [
  ['contacts', 'provider_contact_id', 'id'],
  ['conversations', 'provider_conversation_id', 'contact_id'],
  ['conversation_history_links', 'provider_conversation_id', 'contact_id'],
] as const;

/** Whose chat is or was at the address, else whose first address it is. */
export async function findAddressHolder(
  handle: DatabaseTransaction,
  accountId: string,
  address: string,
): Promise<NumberHolder | undefined> {
  const forms = addressForms(address);
  const [contacts, ...chats] = addressed;
  for (const [table, column, holder] of [...chats, contacts]) {
    const { rows } = await handle.query<NumberHolder & { place: string }>(
      `SELECT contacts.id, contacts.phone, contacts.provider_contact_id AS address, place.${column} AS place
       FROM ${table} place JOIN contacts ON contacts.id = place.${holder}
       WHERE place.account_id = $1 AND place.${column} IN (${parameterList(forms, 2)})`,
      [accountId, ...forms],
    );
    const found = rows.find(({ place }) => place === address) ?? rows[0];
    if (found) return found;
  }
  return undefined;
}

/**
 * The number belongs to this contact from now on: the chats that others had with it stay with them to be read, and nobody
 * else is found by it.
 */
export function takeNumber(
  transaction: DatabaseTransaction,
  accountId: string,
  contactId: string,
  phone: string,
): Promise<void> {
  return takeAddresses(transaction, accountId, contactId, addressesOf(phone));
}

/** The same for what a channel calls the number. */
export async function takeAddresses(
  transaction: DatabaseTransaction,
  accountId: string,
  contactId: string,
  addresses: readonly string[],
): Promise<void> {
  for (const [table, column, holder] of addressed) {
    const { rows } = await transaction.query<{ id: string }>(
      `SELECT id FROM ${table}
       WHERE account_id = $1 AND ${holder} <> $2 AND ${column} IN (${parameterList(addresses, 3)})`,
      [accountId, contactId, ...addresses],
    );
    // By the id, which tells whoever follows the commits whose row it is.
    for (const { id } of rows) await updateRow(transaction, table, id, { [column]: formerAddress + id });
  }
}
