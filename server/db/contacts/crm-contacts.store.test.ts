import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);

async function contactOf(ownerUserId: string, phone: string, displayName: string) {
  const { id: accountId } = await buildAccount(database, { ownerUserId });
  return buildContact(database, { accountId, phone, displayName });
}

test('a phone is one entry, which only its owner renames', async () => {
  const phone = randomPhone();
  const first = await contactOf('anna', phone, 'Maria');
  const second = await contactOf('anna', phone, 'Maria Silva');
  const others = await contactOf('ben', phone, 'Slow payer');
  const created = await repository.createCrmContact(first.id);
  expect(created).toMatchObject({ phone, name: 'Maria', source: 'whatsapp_web', sourceContactId: first.id });
  expect(await repository.createCrmContact(second.id)).toEqual({ ...created, name: 'Maria Silva' });
  await repository.createCrmContact(others.id);
  await repository.upsertExternalCrmContact(others.id, { id: 'crm-1', phone, name: 'Slow payer' });
  expect(await repository.listCrmContacts('anna')).toEqual([{ ...created, name: 'Maria Silva' }]);
  expect(await repository.getCrmContact(created.id, 'ben')).toBeNull();

  const external = { id: 'crm-2', phone, name: '玛丽亚' };
  expect(await repository.upsertExternalCrmContact(first.id, external)).toEqual({
    ...created,
    name: '玛丽亚',
    source: 'velmora_crm',
    sourceContactId: 'crm-2',
  });
  expect(await repository.listCrmContacts('anna')).toEqual([]);
  expect(await repository.getCrmContact(created.id)).toMatchObject({ name: '玛丽亚' });
});

test('who has no phone, or does not exist, cannot be added', async () => {
  const contact = await buildContact(database);
  await database.query("UPDATE contacts SET phone = '' WHERE id = $1", [contact.id]);
  await expect(repository.createCrmContact(contact.id)).rejects.toThrow('Invalid E.164 phone number');
  await expect(repository.createCrmContact('missing')).rejects.toThrow('Contact not found');
});
