/*
 * Tests contacts through the repository on one test database: how repeated reports merge into one
 * contact, who may change it, and how customer, chats and pictures follow. Each test builds its
 * own account or contact with the shared builders, so they don't depend on each other's rows.
 * Results are mostly read back afterwards, to show that a refused change left nothing behind.
 */
import { describe, expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { interruptedDatabase } from '../../../test/stand-ins/interrupted-database.ts';
import { Repository } from '../repository.ts';
import type { ChannelContact } from './contacts.ts';
import { hiddenAddresses } from './hidden-addresses.ts';

const database = await testDatabase();
const repository = new Repository(database);

describe('upsertContact', () => {
  test('a contact keeps what a later report does not know better', async () => {
    const { id: accountId } = await buildAccount(database);
    const phone = randomPhone();
    // Whatever a case passes replaces these defaults; the account and phone stay the same, so each
    // report is about the same person.
    const report = (given: Partial<ChannelContact>) =>
      repository.upsertContact({ accountId, phone, providerContactId: 'first', source: 'meta', ...given });

    // A display name of blanks counts as none, and the phone stands in for it.
    const first = await report({ displayName: ' ', origin: 'inbound_message', avatarUrl: '/a.png' });
    expect(first).toMatchObject({
      displayName: phone,
      origin: 'inbound_message',
      customerId: expect.any(String),
    });
    const kept = { id: first.id, providerContactId: 'first', avatarUrl: '/a.png' };
    const synced = { origin: 'whatsapp_sync', source: 'whatsapp_web' } as const;
    // The phone finds the contact even though the address differs, and the first address is kept.
    // Name, origin and source do change, since a sync knows more than an incoming message.
    expect(await report({ ...synced, displayName: 'Maria', providerContactId: 'other' })).toMatchObject({
      ...kept,
      ...synced,
      displayName: 'Maria',
    });
    // A manual origin doesn't displace the synced one. The default source 'meta' is sent here as
    // well, and yet 'whatsapp_web' stays.
    expect(await report({ origin: 'manual' })).toMatchObject({ ...kept, ...synced, displayName: 'Maria' });
    // An explicit null removes the picture, whereas the reports above that left the field out kept
    // it.
    expect(await report({ avatarUrl: null })).toMatchObject({ avatarUrl: null });
    expect(await repository.contactsOfAnyOwner(accountId)).toHaveLength(1);
  });

  test('a contact whose phone the user corrected is found by its address, and keeps the new one', async () => {
    const contact = await buildContact(database);
    const account = await repository.accountOfAnyOwner(contact.accountId);
    const owner = account?.ownerUserId ?? '';
    const details = { phone: randomPhone(), company: 'Acme' };
    const corrected = await repository.updateContactDetails(owner, contact.id, details);
    const { accountId, providerContactId, phone, source } = contact;
    // Reports the old phone with the same address. Matching by phone alone would create a second
    // contact or undo the correction.
    const again = await repository.upsertContact({ accountId, providerContactId, phone, source });
    expect(again).toMatchObject({ id: contact.id, ...details, customerId: corrected?.customerId });
  });

  test('writers of a new contact at the same moment give one contact', async () => {
    const { id: accountId } = await buildAccount(database);
    const phone = randomPhone();
    // All share one account and phone, so every writer has to end up with the id of the single
    // row.
    const writers = Array.from({ length: 20 }, () => buildContact(database, { accountId, phone }));
    expect(new Set((await Promise.all(writers)).map((contact) => contact.id)).size).toBe(1);
  });

  test('a phone outside E.164 is refused, a long name cut', async () => {
    const { id: accountId } = await buildAccount(database);
    // In turn: empty, no plus, a zero after the plus, a zero before a longer number, seven digits,
    // and sixteen where E.164 allows fifteen.
    for (const phone of ['', '4915112345678', '+0', '+01511234567', '+1234567', '+1234567890123456']) {
      await expect(buildContact(database, { accountId, phone })).rejects.toThrow(
        'Invalid E.164 phone number',
      );
    }
    expect(await repository.contactsOfAnyOwner(accountId)).toEqual([]);
    // 254 characters and two emoji make 256; the cut at 255 keeps one emoji whole. Counted in
    // UTF-16 units, where an emoji takes two, the cut would split it.
    const contact = await buildContact(database, { accountId, displayName: `${'安'.repeat(254)}😀😀` });
    expect(contact.displayName).toBe(`${'安'.repeat(254)}😀`);
  });
});

test('names and details change for the owner only, and the customer follows the phone', async () => {
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const owner = ownerUserId ?? '';
  const contact = await buildContact(database, { accountId });
  const other = await buildContact(database, { accountId });
  const details = { phone: randomPhone(), company: 'Acme' };
  // A stranger gets null, the same answer as for reading, while an empty owner is an error.
  expect(await repository.updateContactAlias('stranger', contact.id, 'Mine')).toBeNull();
  expect(await repository.updateContactDetails('stranger', contact.id, details)).toBeNull();
  expect(await repository.getContact('stranger', contact.id)).toBeNull();
  await expect(repository.updateContactAlias('', contact.id, 'Mine')).rejects.toThrow(
    'Owner identity required',
  );
  // Equal in every field, so none of the refused calls wrote anything.
  expect(await repository.getContact(owner, contact.id)).toEqual(contact);

  expect(await repository.updateContactAlias(owner, contact.id, 'Maria L.')).toMatchObject({
    alias: 'Maria L.',
  });
  const changed = await repository.updateContactDetails(owner, contact.id, details);
  expect(changed).toMatchObject(details);
  // The customer belongs to the phone, so a new number leads to another customer.
  expect(changed?.customerId).not.toBe(contact.customerId);
  // The other contact of this account already has that phone. The check after it shows that the
  // failed change left the earlier one in place.
  const taken = repository.updateContactDetails(owner, contact.id, { ...details, phone: other.phone });
  await expect(taken).rejects.toMatchObject({ code: 'CONTACT_PHONE_EXISTS' });
  expect(await repository.getContactByAccountPhone(accountId, details.phone)).toEqual(changed);
});

test('a chat that somebody begins while their number is told is still there', async () => {
  const known = await buildContact(database);
  const { accountId, phone, source } = known;
  // The same person is known twice: once by phone, and once by a hidden address without one.
  const hidden = `${phone.slice(1)}@lid`;
  const person = await repository.upsertContact({
    accountId,
    providerContactId: hidden,
    phone: null,
    source,
  });
  let id = '';
  // Picks the moment by the text of a statement. If that query is worded differently, the chat is
  // never begun and `id` stays empty.
  const joining = (statement: string) => statement.includes('FROM contacts WHERE id IN');
  const meanwhile = interruptedDatabase(database, joining, async () => {
    ({ id } = await buildConversation(database, person));
  });
  // While the two contacts are being joined, a chat begins on the one that is about to go.
  expect(await hiddenAddresses.noteNumberBehind(meanwhile, accountId, hidden, phone)).toBe(true);
  // The chat has moved to the contact with the phone instead of vanishing with the hidden one.
  expect(await repository.conversationOfAnyOwner(id)).toMatchObject({ contactId: known.id });
});

test('a picture appears on the contacts with its address and on the account of that number', async () => {
  const phone = randomPhone();
  const { id: accountId, ownerUserId } = await buildAccount(database, { phone });
  const owner = ownerUserId ?? '';
  const { id, providerContactId: jid } = await buildContact(database, { accountId, phone });
  // Reads both places anew on each call, first the contact and then the account.
  const pictures = async () => [
    (await repository.contactOfAnyOwner(id))?.avatarUrl,
    (await repository.accountOfAnyOwner(accountId))?.avatarUrl,
  ];
  expect(await repository.getAvatarCache(owner, accountId, jid)).toBeNull();

  await repository.saveAvatarCache(owner, accountId, jid, 'maria.jpg');
  const found = await repository.getAvatarCache(owner, accountId, jid);
  expect(found).toMatchObject({ storageKey: 'maria.jpg' });
  // The time of the lookup is the version in the address, encoded because its colons become %3A.
  const version = encodeURIComponent(found?.checkedAt ?? '');
  const url = `/api/v1/accounts/${accountId}/avatar?jid=${encodeURIComponent(jid)}&v=${version}`;
  expect(await pictures()).toEqual([url, url]);

  // An empty owner and one who doesn't have the account are refused with the same message.
  for (const stranger of ['', 'stranger']) {
    const save = repository.saveAvatarCache(stranger, accountId, jid, null);
    await expect(save).rejects.toThrow('Owner identity required');
  }
  // A lookup without a picture is still noted: the entry remains with a null key, and the address
  // disappears from contact and account.
  await repository.saveAvatarCache(owner, accountId, jid, null);
  expect(await repository.getAvatarCache(owner, accountId, jid)).toMatchObject({ storageKey: null });
  expect(await pictures()).toEqual([null, null]);
});
