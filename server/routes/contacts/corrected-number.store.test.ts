import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { readOnlyNote } from '../../../shared/conversations/read-only-chat.ts';
import type { Conversation } from '../../../shared/types.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { ensureImportedContact } from '../../db/history/history-import-rows.ts';

const database = await testDatabase();
const core = await serverRoutes(database);
const { repository, demo } = core;

/** A customer with whom something was sold, and whose number has changed since. */
async function start() {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner, provider: 'demo' });
  await core.channels.connect(accountId);
  const { ask: answer } = await serveRoutes(core.routes, owner);
  const ask = async (method: string, path: string, body?: unknown) => {
    const { status, body: result } = await answer(method, path, body);
    expect([path, status < 300, result]).toEqual([path, true, result]);
    return result;
  };
  const [old, present] = [randomPhone(), randomPhone()];
  const add = (displayName: string, phone: string) =>
    ask('POST', '/contacts', { accountId, displayName, phone });
  const { contact, conversation } = await add('Maria', old);
  const place = { accountId, conversationId: conversation.id };

  const noted = `/crm/customers/${contact.customerId}`;
  const occurredAt = '2026-01-05T08:00:00Z';
  const deal = { kind: 'outcome', outcome: 'won', amount: '1200', currency: 'USD', occurredAt };
  const sale = await ask('POST', `${noted}/sales`, { ...place, requestId: randomUUID(), ...deal });
  const wish = { ...place, action: 'manual', field: 'quantity' };
  const want = (customer: string, expectedVersion: number, value: string) =>
    ask('POST', `${customer}/requirements`, { ...wish, requestId: randomUUID(), expectedVersion, value });
  await want(noted, 0, '500');
  const call = { accountId, customerId: contact.customerId, kind: 'call', result: 'Likes blue', occurredAt };
  await ask('POST', '/crm/followup-events', call);

  const corrected = await ask('PATCH', `/contacts/${contact.id}/details`, { phone: present, company: '' });
  const file = `/crm/customers/${corrected.customerId}`;
  const chats = async (): Promise<Conversation[]> => ask('GET', `/conversations?accountId=${accountId}`);
  /** What the customer's file and the export hold. */
  const recorded = async () => {
    const { csv } = await ask(
      'GET',
      '/crm/overview/sales-export?start=2026-01-01T00:00:00Z&end=2026-02-01T00:00:00Z',
    );
    const [sales, requirements, events] = [
      await ask('GET', `${file}/sales`),
      await ask('GET', `${file}/requirements`),
      await ask('GET', `${file}/events`),
    ];
    return [
      sales.summary[0]?.amount,
      requirements.items[0]?.confirmed.quantity,
      events[0]?.result,
      csv.includes(`"${corrected.customerId}"`) && csv.includes('"1200"'),
    ];
  };
  return { ask, accountId, add, contact, conversation, old, present, file, sale, want, chats, recorded };
}

test('what was recorded stays with a person whose number was corrected, and can be changed', async () => {
  const { ask, file, sale, want, recorded } = await start();
  expect(await recorded()).toEqual(['1200.00', '500', 'Likes blue', true]);
  const retraction = { requestId: randomUUID(), expectedVersion: 1, action: 'retract', reason: 'Paid back' };
  await ask('POST', `${file}/sales/${sale.id}/revisions`, retraction);
  await want(file, 1, '600');
  expect(await recorded()).toEqual([undefined, '600', 'Likes blue', false]);
});

test('a chat shows the number that it writes to, and a new one begins with the corrected number', async () => {
  const { ask, file, contact, conversation, old, present, chats } = await start();
  expect(await chats()).toMatchObject([{ id: conversation.id, contactName: 'Maria', contactPhone: old }]);
  const writtenTo = async () => (await ask('GET', file)).customer.conversationIds;
  expect(await writtenTo()).toEqual([]);
  const open = () => ask('POST', `/contacts/${contact.id}/conversation`);
  const opened = await open();
  expect(opened).toMatchObject({
    contactId: contact.id,
    contactPhone: present,
    providerConversationId: `${present.slice(1)}@s.whatsapp.net`,
  });
  expect((await open()).id).toBe(opened.id);
  expect(await writtenTo()).toEqual([opened.id]);
  expect((await chats()).map(({ contactPhone }) => contactPhone).sort()).toEqual([old, present].sort());
});

test('neither the phone’s contact list nor a message undoes a corrected number', async () => {
  const { accountId, contact, conversation, old, present, chats, recorded } = await start();
  const address = conversation.providerConversationId;
  const report = { accountId, providerContactId: address, phone: old, source: 'demo' } as const;
  const known = await repository.upsertContact({ ...report, displayName: 'Somebody' });
  expect(known).toMatchObject({ id: contact.id, phone: present, displayName: 'Maria' });
  await demo.simulateInbound({ accountId, displayName: 'Somebody', phone: old, body: 'Hello?' });
  expect(await chats()).toMatchObject([{ id: conversation.id, lastMessage: 'Hello?', contactPhone: old }]);
  expect(await repository.contactOfAnyOwner(contact.id)).toMatchObject({
    phone: present,
    displayName: 'Maria',
  });
  expect(await recorded()).toEqual(['1200.00', '500', 'Likes blue', true]);
});

test('an old number that belongs to somebody else gets a chat of its own', async () => {
  const { ask, add, accountId, contact, conversation, old, present, recorded } = await start();
  const ben = await add('Ben', old);
  expect(ben.contact).toMatchObject({ phone: old, displayName: 'Ben' });
  expect(ben.contact.id).not.toBe(contact.id);
  expect(ben.conversation).toMatchObject({ contactPhone: old, lastMessage: null });
  expect(ben.conversation.id).not.toBe(conversation.id);
  const { id } = await demo.simulateInbound({ accountId, displayName: 'B', phone: old, body: 'I am Ben' });
  expect((await repository.messageOfAnyOwner(id))?.conversationId).toBe(ben.conversation.id);

  const send = { accountId, clientMessageId: randomUUID(), body: 'Hello Maria' };
  await expect(core.channels.sendMessage({ ...send, conversationId: conversation.id })).rejects.toThrow(
    '这个号码现在属于另一位联系人',
  );
  expect(await ask('POST', `/contacts/${contact.id}/conversation`)).toMatchObject({ contactPhone: present });
  expect(await recorded()).toEqual(['1200.00', '500', 'Likes blue', true]);
});

test('a customer from an imported chat is written to once the number is known, by the live chat if there is one', async () => {
  const { ask, accountId, chats } = await start();
  for (const hasWritten of [false, true]) {
    const providerContactId = `imported-file:${randomUUID()}`;
    const { id } = await ensureImportedContact(database, { accountId, providerContactId, name: 'Olga' });
    const open = () => ask('POST', `/contacts/${id}/conversation`);
    expect(await open()).toMatchObject({ imported: true, providerConversationId: providerContactId });
    const phone = randomPhone();
    await ask('PATCH', `/contacts/${id}/details`, { phone, company: '' });
    if (hasWritten) await demo.simulateInbound({ accountId, displayName: 'Olga', phone, body: 'Hello' });
    const before = await chats();
    const live = await open();
    expect(live).toMatchObject({ contactId: id, imported: false, contactPhone: phone });
    expect(before.some((chat) => chat.id === live.id)).toBe(hasWritten);
  }
});

test('chats and records stay with a person whose number is corrected again, or back', async () => {
  const { ask, accountId, contact, old, present, chats } = await start();
  const { id } = await ask('POST', `/contacts/${contact.id}/conversation`);
  for (const phone of [randomPhone(), old]) {
    await ask('PATCH', `/contacts/${contact.id}/details`, { phone, company: '' });
    await demo.simulateInbound({ accountId, displayName: 'Maria', phone: present, body: 'Still here' });
    expect(await repository.conversationOfAnyOwner(id)).toMatchObject({
      contactId: contact.id,
      contactPhone: present,
    });
    expect((await chats()).every(({ contactId }) => contactId === contact.id)).toBe(true);
  }
  expect(await repository.contactsOfAnyOwner(accountId)).toHaveLength(1);
});

test.each(['writes', 'is written to'])(
  'a contact who gets the old number of another and %s has a chat of their own',
  async (who) => {
    const { ask, add, accountId, conversation, contact, old, recorded } = await start();
    const ben = await add('Ben', randomPhone());
    await ask('PATCH', `/contacts/${ben.contact.id}/details`, { phone: old, company: '' });
    if (who === 'writes')
      await demo.simulateInbound({ accountId, displayName: 'B', phone: old, body: 'I am Ben' });
    const opened = await ask('POST', `/contacts/${ben.contact.id}/conversation`);
    expect(opened).toMatchObject({ contactId: ben.contact.id, contactPhone: old });
    expect(opened.id).not.toBe(conversation.id);
    expect((await repository.conversationOfAnyOwner(conversation.id))?.contactId).toBe(contact.id);
    expect(await recorded()).toEqual(['1200.00', '500', 'Likes blue', true]);
  },
);

test.each([
  ['another contact’s number is corrected to it', '/contacts'],
  ['somebody is entered as a customer with it', '/crm/customers'],
])('nothing more is written in the old chat from the moment in which %s', async (_, way) => {
  const { ask, add, accountId, conversation, contact, old, recorded } = await start();
  const send = (clientMessageId: string) =>
    core.channels.sendMessage({
      accountId,
      clientMessageId,
      conversationId: conversation.id,
      body: 'Maria?',
    });
  // So far only she can read it.
  await send('before');
  if (way === '/contacts') {
    const ben = await add('Ben', randomPhone());
    await ask('PATCH', `/contacts/${ben.contact.id}/details`, { phone: old, company: '' });
  } else await ask('POST', way, { accountId, name: 'Ben', phone: old });

  await expect(send('after')).rejects.toMatchObject({ code: 'WHATSAPP_ADDRESS_MISSING', httpStatus: 422 });
  const closed = await repository.conversationOfAnyOwner(conversation.id);
  expect(readOnlyNote(closed as Conversation)).toContain('这个号码现在属于另一位联系人');
  expect(closed).toMatchObject({ contactId: contact.id, lastMessage: 'Maria?' });
  expect(await recorded()).toEqual(['1200.00', '500', 'Likes blue', true]);
});

test.each([
  // when the channel tells whose number is behind the hidden address, and what becomes of a message there
  ['before somebody else is added with it', 'WHATSAPP_ADDRESS_MISSING'],
  ['only later', 'WHATSAPP_ADDRESS_MISSING'],
  ['before, and then of another one', 'delivered'],
])('the old number is behind the hidden address of a second chat: told %s', async (told, outcome) => {
  const { add, accountId, contact, old } = await start();
  const { id } = await buildConversation(database, { ...contact, providerContactId: '1@lid' });
  const tell = (address: string) => repository.noteNumberBehind(accountId, address, old);
  if (told !== 'only later') await tell('1@lid');
  if (outcome === 'delivered') await tell('2@lid');
  await add('Ben', old);
  if (told === 'only later') await tell('1@lid');

  const send = { accountId, clientMessageId: 'hidden', conversationId: id, body: 'Maria?' };
  const answer = await core.channels.sendMessage(send).catch(({ code }) => ({ status: code }));
  expect(answer.status).toBe(outcome);
});

test('a new chat begins at no hidden address whose number somebody else has', async () => {
  const { ask, add, accountId, old } = await start();
  const phone = randomPhone();
  const ana = await buildContact(database, { accountId, phone, providerContactId: '3@lid' });
  await add('Ben', old);
  await repository.noteNumberBehind(accountId, '3@lid', old);
  const opened = await ask('POST', `/contacts/${ana.id}/conversation`);
  expect(opened.providerConversationId).toBe(`${phone.slice(1)}@s.whatsapp.net`);
});

test('a chat from before its number became another contact’s is closed, too', async () => {
  const { add, accountId, conversation, old } = await start();
  await add('Ben', old);
  await database.query('DELETE FROM conversations WHERE contact_id <> $1 AND account_id = $2', [
    conversation.contactId,
    accountId,
  ]);
  await database.query('UPDATE conversations SET provider_conversation_id = $2 WHERE id = $1', [
    conversation.id,
    conversation.providerConversationId,
  ]);
  const send = { accountId, clientMessageId: 'late', conversationId: conversation.id, body: 'Maria?' };
  await expect(core.channels.sendMessage(send)).rejects.toMatchObject({ code: 'WHATSAPP_ADDRESS_MISSING' });
});
