import { expect, test } from 'vitest';
import { buildContact } from '../../../test/builders/contacts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { contacts } from '../contacts/contacts.ts';
import { profileNames } from './versions/59-profile-names.ts';

const database = await testDatabase();

test.each([
  ['who wrote over the official channel', 'meta', 'inbound_message', 'Maria'],
  ['whom the user typed in', 'meta', 'manual', ''],
  ['on a linked phone, whose address book may have named them', 'whatsapp_web', 'inbound_message', ''],
] as const)('the name of a contact of earlier times %s', async (_, source, origin, name) => {
  const { id } = await buildContact(database, { source, origin, profileName: '' });
  await database.transaction((transaction) => profileNames.apply(transaction));
  expect(await contacts.contactOfAnyOwner(database, id)).toMatchObject({ profileName: name });
});
