import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { deleteAccountRecords } from '../accounts/account-removal-rows.ts';
import { Repository } from '../repository.ts';
import { findCrmEntries } from './crm-entries.ts';

const database = await testDatabase();
const repository = new Repository(database);

async function contactOf(ownerUserId: string, phone: string, displayName: string) {
  const { id: accountId } = await buildAccount(database, { ownerUserId });
  return buildContact(database, { accountId, phone, displayName });
}

test('a phone is one entry of each owner, who calls the person what they like', async () => {
  const phone = randomPhone();
  const first = await contactOf('anna', phone, 'Maria');
  const second = await contactOf('anna', phone, 'Maria Silva');
  const others = await contactOf('ben', phone, 'Slow payer');
  const created = await repository.createCrmContact('anna', first.id);
  expect(created).toMatchObject({ phone, name: 'Maria', source: 'whatsapp_web', sourceContactId: first.id });
  expect(await repository.createCrmContact('anna', second.id)).toEqual({ ...created, name: 'Maria Silva' });
  expect(await repository.contactOfAnyOwner(others.id)).toMatchObject({ crmContactId: null });
  const bens = await repository.createCrmContact('ben', others.id);
  expect(bens.name).toBe('Slow payer');
  expect(await repository.listCrmContacts('ben')).toEqual([bens]);
  expect(await repository.getCrmContact('ben', created.id)).toBeNull();
  expect(await repository.contactOfAnyOwner(others.id)).toMatchObject({ crmContactId: bens.id });
  expect(await repository.contactOfAnyOwner(second.id)).toMatchObject({ crmContactId: created.id });

  const external = { id: 'crm-2', phone, name: '玛丽亚' };
  const taken = { ...created, name: '玛丽亚', source: 'velmora_crm', sourceContactId: 'crm-2' };
  expect(await repository.upsertExternalCrmContact('anna', first.id, external)).toEqual(taken);
  expect(await repository.listCrmContacts('anna')).toEqual([taken]);
  expect(await repository.listCrmContacts('ben')).toEqual([bens]);
});

test('the entries of more numbers are found than one statement can name', async () => {
  const phone = '+551187654321';
  const { id } = await repository.createCrmContact('emma', (await contactOf('emma', phone, 'Ana')).id);
  const others = Array.from({ length: 40_000 }, (_, index) => `+55219${80_000_000 + index}`);
  const found = await findCrmEntries(database, 'emma', [...others, '+5511987654321']);
  expect([...found]).toEqual([['+5511987654321', { id, phone }]]);
});

test('an entry follows the corrected number of its contact, and leaves one that others still have', async () => {
  const [old, corrected] = [randomPhone(), randomPhone()];
  const contact = await contactOf('dora', old, 'Maria');
  const created = await repository.createCrmContact('dora', contact.id);
  const correct = (id: string, phone: string) =>
    repository.updateContactDetails('dora', id, { phone, company: '' });
  expect(await correct(contact.id, corrected)).toMatchObject({ crmContactId: created.id });
  expect(await repository.listCrmContacts('dora')).toEqual([{ ...created, phone: corrected }]);

  const elsewhere = await contactOf('dora', corrected, 'Maria');
  expect(await correct(contact.id, old)).toMatchObject({ crmContactId: null });
  expect(await repository.contactOfAnyOwner(elsewhere.id)).toMatchObject({ crmContactId: created.id });
});

test.each(['on two accounts', 'on an account that was linked again'])(
  'an entry follows a customer %s',
  async (where) => {
    const owner = `owner of one ${where}`;
    const [old, corrected] = [randomPhone(), randomPhone()];
    const first = await contactOf(owner, old, 'Maria');
    const created = await repository.createCrmContact(owner, first.id);
    const second = await contactOf(owner, old, 'Maria');
    const correct = ({ id }: { id: string }) =>
      repository.updateContactDetails(owner, id, { phone: corrected, company: '' });
    if (where === 'on two accounts') {
      await correct(first);
      // She has written there, and was added by that.
      const added = await repository.createCrmContact(owner, first.id);
      expect(await correct(second)).toMatchObject({ crmContactId: added.id });
    } else {
      await database.transaction((transaction) => deleteAccountRecords(transaction, owner, first.accountId));
      expect(await correct(second)).toMatchObject({ crmContactId: created.id });
    }
    expect(await repository.listCrmContacts(owner)).toMatchObject([{ phone: corrected, name: 'Maria' }]);
  },
);

test('who was added stays when the account goes, and can be added again from another', async () => {
  const phone = randomPhone();
  const contact = await contactOf('cai', phone, 'Maria');
  const created = await repository.createCrmContact('cai', contact.id);
  await database.transaction((transaction) => deleteAccountRecords(transaction, 'cai', contact.accountId));
  expect(await repository.listCrmContacts('cai')).toEqual([created]);
  const again = await contactOf('cai', phone, 'Maria K.');
  expect(await repository.createCrmContact('cai', again.id)).toMatchObject({
    id: created.id,
    name: 'Maria K.',
  });
});

test('who has no phone, does not exist or is another owner’s cannot be added', async () => {
  const contact = await contactOf('dora', randomPhone(), 'Maria');
  const add = (owner: string, id: string) => repository.createCrmContact(owner, id);
  await expect(add('ben', contact.id)).rejects.toThrow('Contact not found');
  await expect(add('dora', 'missing')).rejects.toThrow('Contact not found');
  await database.query("UPDATE contacts SET phone = '' WHERE id = $1", [contact.id]);
  await expect(add('dora', contact.id)).rejects.toThrow('Invalid E.164 phone number');
});
