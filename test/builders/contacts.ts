import { randomInt } from 'node:crypto';
import { type ChannelContact, contacts } from '../../server/db/contacts/contacts.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { Contact } from '../../shared/types.ts';
import { buildAccount } from './accounts.ts';

export const randomPhone = () => `+49${randomInt(1e9, 1e10)}`;

/** A contact with a phone of its own, who goes by the name that they gave themselves, on an account of its own unless one is given. */
export async function buildContact(
  database: Database,
  given: Partial<ChannelContact> = {},
): Promise<Contact> {
  const phone = given.phone ?? randomPhone();
  return contacts.upsertContact(database, {
    accountId: given.accountId ?? (await buildAccount(database)).id,
    providerContactId: `${phone.slice(1)}@s.whatsapp.net`,
    displayName: 'Maria',
    profileName: given.displayName ?? 'Maria',
    phone,
    source: 'whatsapp_web',
    ...given,
  });
}
