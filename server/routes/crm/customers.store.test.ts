import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const database = await testDatabase();
const { routes, repository } = await serverRoutes(database);

async function start() {
  const owner = randomUUID();
  const accounts = [
    await buildAccount(database, { ownerUserId: owner }),
    await buildAccount(database, { ownerUserId: owner }),
  ] as const;
  return { owner, accounts, ...(await serveRoutes(routes, owner)) };
}

test('two contacts of one number are one customer, who bears the names that this owner gave', async () => {
  const { accounts, owner, ask } = await start();
  const phone = randomPhone();
  const first = await buildContact(database, { accountId: accounts[0].id, phone, displayName: 'Ana' });
  const second = await buildContact(database, { accountId: accounts[1].id, phone, displayName: 'Ana Sol' });
  await buildContact(database, { phone, displayName: 'Secret name' });
  await repository.updateContactAlias(owner, first.id, '安娜');

  const { body } = await ask('GET', '/crm/customers');
  expect(body).toMatchObject([
    { phoneE164: phone, name: '安娜', aliases: ['Ana', 'Ana Sol'], contactIds: [first.id, second.id] },
  ]);
  const promoted = await ask('POST', '/crm/customers/from-contact', { contactId: first.id });
  expect(promoted).toEqual({ status: 200, body: { id: body[0].id, alreadyCustomer: true } });
});

test('a customer needs a full number, and one who has none yet is pending with the reason', async () => {
  const { accounts, ask } = await start();
  const accountId = accounts[0].id;
  const add = (phone: string) => ask('POST', '/crm/customers', { accountId, phone, name: 'Ana' });
  expect(await add('030 1234567')).toMatchObject({ status: 422, body: { code: 'CUSTOMER_PHONE' } });
  expect((await ask('GET', '/crm/customers')).body).toEqual([]);
  const { status, body } = await add('+49 (30) 123-4567');
  expect([status, (await ask('GET', '/crm/customers')).body]).toMatchObject([
    201,
    [{ id: body.id, name: 'Ana' }],
  ]);

  const contact = await buildContact(database, { accountId });
  await database.query('UPDATE contacts SET phone = NULL WHERE id = $1', [contact.id]);
  await repository.syncCustomerIdentity(contact.id);
  expect(await ask('GET', '/crm/customers/pending')).toMatchObject({
    body: [{ contact_id: contact.id, reason: '号码缺失' }],
  });
  expect(await ask('POST', '/crm/customers/from-contact', { contactId: contact.id })).toMatchObject({
    status: 422,
    body: { error: '请先补全含国家码的有效号码' },
  });
});

test('a stage that a person has set shows wherever the customer does, however the chat is classified', async () => {
  const { accounts, ask } = await start();
  const contact = await buildContact(database, { accountId: accounts[0].id });
  const { id } = await buildConversation(database, contact);
  await ask('PATCH', `/conversations/${id}/client-panel`, { stageOverride: '样品评估' });
  const shown = async () => {
    const { body: list } = await ask('GET', `/crm/customers?page=1&stage=${encodeURIComponent('样品评估')}`);
    const { body: work } = await ask('GET', '/crm/overview/work');
    const { body: file } = await ask('GET', `/crm/customers/${contact.customerId}`);
    return [list.items.length, file.customer.stage, work.stages[0]?.stage];
  };
  for (const kind of ['opportunity', 'contact', 'uncertain']) {
    await ask('PATCH', `/conversations/${id}/classification`, { kind });
    expect([kind, ...(await shown())]).toEqual([kind, 1, '样品评估', '样品评估']);
  }
  // It stays out of the funnel.
  await ask('PATCH', `/conversations/${id}/classification`, { kind: 'system' });
  expect((await shown())[0]).toBe(0);
});

test('a call is noted once it has happened, and a revoked message counts no longer', async () => {
  const { accounts, ask } = await start();
  const contact = await buildContact(database, { accountId: accounts[0].id });
  const chat = await buildConversation(database, contact);
  const { id: messageId } = await buildMessage(database, chat);
  const [customer] = (await ask('GET', '/crm/customers')).body;
  const call = {
    customerId: customer.id,
    accountId: contact.accountId,
    conversationId: chat.id,
    kind: 'call',
  };
  const note = (given: object) => ask('POST', '/crm/followup-events', { ...call, ...given });
  const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString();

  expect(await note({ occurredAt: inSeconds(3600) })).toMatchObject({
    body: { code: 'FOLLOWUP_NOT_OCCURRED' },
  });
  expect(await note({ accountId: accounts[1].id })).toMatchObject({ body: { code: 'CUSTOMER_NOT_FOUND' } });
  expect(await note({ conversationId: randomUUID() })).toMatchObject({
    body: { code: 'CONVERSATION_NOT_FOUND' },
  });
  const agreed = { result: '约好周五', requestId: randomUUID() };
  const noted = await note(agreed);
  expect(noted).toMatchObject({ status: 201, body: { ...call, source: 'manual' } });
  // Its answer was lost, and then the words were corrected.
  expect((await note(agreed)).body.id).toBe(noted.body.id);
  expect((await note({ ...agreed, result: '约好周六' })).body.id).toBe(noted.body.id);

  const count = async () => (await ask('GET', '/crm/analytics')).body;
  expect(await count()).toMatchObject({
    period: { newCustomers: 1, followedCustomers: 1, repliedCustomers: 1 },
    current: { waitingForMeCustomers: 1 },
  });
  await database.query('UPDATE messages SET revoked_at = created_at WHERE id = $1', [messageId]);
  expect(await count()).toMatchObject({ period: { followedCustomers: 1, repliedCustomers: 0 } });
  const events = await ask('GET', `/crm/customers/${customer.id}/events`);
  expect(events.body.map(({ kind }: { kind: string }) => kind).toSorted()).toEqual(['call', 'message_in']);
  expect(events.body).toContainEqual(expect.objectContaining({ kind: 'call', result: '约好周六' }));
});

test.each(['start=2026-01-01T00:00:00Z', 'accountId=5', 'period=year'])(
  'analytics refuse %s',
  async (query) => {
    const { ask } = await start();
    expect(await ask('GET', `/crm/analytics?${query}`)).toMatchObject({ status: 400 });
  },
);
