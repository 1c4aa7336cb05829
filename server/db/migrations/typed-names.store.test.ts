import { expect, test } from 'vitest';
import { buildContact } from '../../../test/builders/contacts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { contacts } from '../contacts/contacts.ts';
import { typedNames } from './versions/61-typed-names.ts';

const database = await testDatabase();

test.each([
  ['whom the user had added', 'manual', { typedName: 'Souza Ltda', profileName: '' }],
  ['who had written', 'inbound_message', { typedName: '', profileName: 'Souza Ltda' }],
] as const)('the name that earlier programs kept of somebody %s', async (_, origin, names) => {
  const { accountId, id, phone } = await buildContact(database, { origin, profileName: 'Souza Ltda' });
  // The phone's address book takes the contact over.
  await contacts.upsertContact(database, { accountId, phone, displayName: 'Ana', source: 'whatsapp_web' });
  for (const _run of ['an upgrade that was interrupted', 'the next one']) {
    await database.transaction((transaction) => typedNames.apply(transaction));
    expect(await contacts.contactOfAnyOwner(database, id)).toMatchObject(names);
  }
});
