import { randomInt, randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

// In some countries people dial one digit more than WhatsApp knows.

const database = await testDatabase();
const core = await serverRoutes(database);
const { repository, demo } = core;

async function start() {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner, provider: 'demo' });
  await core.channels.connect(accountId);
  const { ask } = await serveRoutes(core.routes, owner);
  const rest = randomInt(1e6, 1e7);
  const [dialled, known] = [`+551198${rest}`, `+55118${rest}`];
  const writes = (phone: string, body = 'Oi') =>
    demo.simulateInbound({ accountId, displayName: 'Ana', phone, body });
  const contacts = async () => (await ask('GET', '/contacts')).body;
  return { owner, accountId, ask, dialled, known, writes, contacts };
}

test('a customer who was entered as people dial them is the one who writes', async () => {
  const { owner, accountId, ask, dialled, known, writes, contacts } = await start();
  const added = await ask('POST', '/crm/customers', { accountId, name: 'Ana', phone: dialled });
  const [contact] = await contacts();
  await ask('POST', `/contacts/${contact.id}/crm-create`);
  await writes(known);
  expect(await contacts()).toMatchObject([
    { id: contact.id, phone: dialled, customerId: added.body.id, crmContactId: expect.any(String) },
  ]);
  expect((await ask('GET', '/conversations')).body).toMatchObject([{ contactId: contact.id }]);

  // On another account they are known by the other form from the start.
  const { id: second } = await buildAccount(database, { ownerUserId: owner, provider: 'demo' });
  await demo.simulateInbound({ accountId: second, displayName: 'Ana', phone: known, body: 'Oi' });
  expect((await ask('GET', '/crm/customers')).body).toMatchObject([{ id: added.body.id }]);
  const elsewhere = (await contacts()).find((one: { accountId: string }) => one.accountId === second);
  expect((await ask('POST', `/contacts/${elsewhere.id}/crm-create`)).status).toBe(201);
  expect((await ask('GET', '/crm/contacts')).body).toHaveLength(1);
});

test('a number that another contact has is refused in either form', async () => {
  const { accountId, ask, dialled, known, writes, contacts } = await start();
  await writes(known);
  const [ana] = await contacts();
  const { id } = await buildContact(database, { accountId, displayName: 'Ben' });
  const correct = (contactId: string, phone: string) =>
    ask('PATCH', `/contacts/${contactId}/details`, { phone, company: '' });
  expect(await correct(id, dialled)).toMatchObject({ status: 409, body: { code: 'CONTACT_PHONE_EXISTS' } });
  expect(await correct(ana.id, dialled)).toMatchObject({
    status: 200,
    body: { phone: dialled, customerId: ana.customerId },
  });
});

test('a chat that was begun with the dialled number goes on where the customer writes', async () => {
  const { accountId, ask, dialled, known, writes } = await start();
  const { conversation } = (await ask('POST', '/contacts', { accountId, displayName: 'Ana', phone: dialled }))
    .body;
  await writes(known);
  expect((await ask('GET', '/conversations')).body).toMatchObject([
    { id: conversation.id, contactPhone: known, lastMessage: 'Oi' },
  ]);
});

test('a person who was stored twice in earlier times is received when one of the two gets another number', async () => {
  const { accountId, ask, dialled, known, writes, contacts } = await start();
  await writes(known);
  const [ana] = await contacts();
  const again = await buildContact(database, { accountId, displayName: 'Ana again' });
  await database.query('UPDATE contacts SET phone = $2, provider_contact_id = $3 WHERE id = $1', [
    again.id,
    dialled,
    ana.providerContactId.replace('5511', '55119'),
  ]);
  await ask('PATCH', `/contacts/${ana.id}/details`, { phone: randomPhone(), company: '' });
  const { conversationId } = await writes(known, 'Still me');
  expect(await repository.conversationOfAnyOwner(conversationId)).toMatchObject({
    contactId: again.id,
    lastMessage: 'Still me',
  });
});

test('a person who was stored twice in earlier times takes nobody’s chat', async () => {
  const { accountId, ask, dialled, known, writes, contacts } = await start();
  await writes(known);
  const [ana] = await contacts();
  const [chat] = (await ask('GET', '/conversations')).body;
  const { id } = await buildContact(database, { accountId, displayName: 'Ana again' });
  await database.query('UPDATE contacts SET phone = $2, provider_contact_id = $3 WHERE id = $1', [
    id,
    dialled,
    chat.providerConversationId.replace('5511', '55119'),
  ]);
  const moved = repository.ensureConversationForContact(id, chat.providerConversationId);
  await expect(moved).rejects.toMatchObject({ code: 'CONTACT_PHONE_EXISTS' });
  await writes(known, 'Still me');
  expect(await repository.conversationOfAnyOwner(chat.id)).toMatchObject({
    contactId: ana.id,
    lastMessage: 'Still me',
  });
});
