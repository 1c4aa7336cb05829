import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { CustomerRow } from '../../../shared/crm/crm-customer.ts';
import type { TimelineEntry } from '../../../shared/crm/customer-timeline.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { buildSentQuotation } from '../../../test/builders/sent-quotation.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const database = await testDatabase();
const { routes } = await serverRoutes(database);

async function start() {
  const owner = randomUUID();
  const { ask } = await serveRoutes(routes, owner);
  const newChat = async (phone = randomPhone(), displayName = 'Maria') => {
    const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
    return buildConversation(database, await buildContact(database, { accountId, phone, displayName }));
  };
  const list = async (query: string): Promise<CustomerRow[]> =>
    (await ask('GET', `/crm/customers?${query}`)).body.items;
  return { owner, ask, newChat, list };
}

const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();

test('the pages of a timeline join without gap or repeat, also where many things happened at once', async () => {
  const { owner, ask, newChat, list } = await start();
  const phone = randomPhone();
  const chats = [await newChat(phone), await newChat(phone)] as const;
  const [at, earlier] = [hoursAgo(1), hoursAgo(2)];
  for (let count = 0; count < 44; count++) {
    await buildMessage(database, count % 2 ? chats[0] : chats[1], { occurredAt: count < 30 ? at : earlier });
  }
  await buildSentQuotation(database, owner, chats[0], { at, payload: { currency: 'USD', total: 12.5 } });
  const [customer] = await list('page=1');
  for (const occurredAt of [at, at, earlier]) {
    const note = { customerId: customer?.id, accountId: chats[0].accountId, kind: 'call', occurredAt };
    await ask('POST', '/crm/followup-events', note);
  }

  const entries: TimelineEntry[] = [];
  const sizes: number[] = [];
  let cursor: string | null = '';
  while (cursor !== null) {
    const query = cursor && `?cursor=${cursor}`;
    const { body } = await ask('GET', `/crm/customers/${customer?.id}/timeline${query}`);
    entries.push(...body.items);
    sizes.push(body.items.filter(({ kind }: TimelineEntry) => kind === 'message').length);
    cursor = body.nextCursor;
  }
  expect(sizes).toEqual([20, 20, 5]);
  expect(new Set(entries.map(({ id }) => id)).size).toBe(entries.length);
  expect(entries).toHaveLength(45 + 1 + 3);
  const ordered = entries.toSorted((a, b) => (a.at === b.at ? (a.id < b.id ? -1 : 1) : a.at < b.at ? 1 : -1));
  expect(entries).toEqual(ordered);

  const profile = (await ask('GET', `/crm/customers/${customer?.id}`)).body;
  expect(profile).toMatchObject({
    customer: { id: customer?.id, phone },
    contacts: [{}, {}],
    conversations: [{}, {}],
    messagePage: { total: 45 },
    quotedAmounts: [{ currency: 'USD', amount: 12.5 }],
    aiSuggestion: null,
  });
  expect(profile.messagePage.messages).toHaveLength(20);
});

test('a place in the timeline that nobody gave is refused', async () => {
  const { ask, newChat, list } = await start();
  await newChat();
  const [customer] = await list('page=1');
  const broken = ['x', Buffer.from('{"at":"soon","id":"1"}').toString('base64url')];
  for (const cursor of broken) {
    const answer = await ask('GET', `/crm/customers/${customer?.id}/timeline?cursor=${cursor}`);
    expect(answer).toMatchObject({ status: 400, body: { code: 'TIMELINE_CURSOR' } });
  }
  expect(await ask('GET', `/crm/customers/${randomUUID()}/timeline`)).toMatchObject({ status: 404 });
});

test('the list finds customers by what they wait for, by name and by number', async () => {
  const { newChat, list, ask } = await start();
  const [waiting, answered, quiet] = [
    await newChat('+8613800138000', 'Ana'),
    await newChat(undefined, 'Ben'),
    await newChat(undefined, 'Cem'),
  ];
  await buildMessage(database, waiting, { occurredAt: hoursAgo(2) });
  await buildMessage(database, answered, { occurredAt: hoursAgo(3) });
  await buildMessage(database, answered, { occurredAt: hoursAgo(1), direction: 'outbound', status: 'sent' });
  const names = async (query: string) => (await list(query)).map(({ name }) => name);
  expect(await names('view=all')).toEqual(['Ben', 'Ana', 'Cem']);
  expect(await names('view=waiting')).toEqual(['Ana']);
  expect(await names('view=waiting_customer')).toEqual(['Ben']);
  expect(await names('q=138-0013')).toEqual(['Ana']);
  expect(await names('q=CE')).toEqual(['Cem']);
  expect(await names('pageSize=1&page=2')).toEqual(['Ana']);
  expect(await names(`start=${hoursAgo(1.5)}&end=${hoursAgo(0.5)}`)).toEqual(['Ben']);
  expect((await ask('GET', '/crm/customers?view=unplanned')).body).toMatchObject({
    total: 3,
    matchingWorkCount: 3,
  });

  await ask('PATCH', `/conversations/${quiet.id}/intelligence`, { nextAction: '回访', dueAt: hoursAgo(1) });
  expect(await names('view=overdue')).toEqual(['Cem']);
  expect(await names('sort=due')).toEqual(['Cem', 'Ben', 'Ana']);
});

test.each([
  ['pageSize=101', 'INVALID_REQUEST'],
  ['view=gone', 'INVALID_REQUEST'],
  ['start=2026-01-01T00:00:00Z', 'ANALYTICS_RANGE'],
  ['start=2026-01-02T00:00:00Z&end=2026-01-01T00:00:00Z', 'ANALYTICS_RANGE'],
])('a list with %s is refused', async (query, code) => {
  const { ask } = await start();
  expect(await ask('GET', `/crm/customers?${query}`)).toMatchObject({ status: 400, body: { code } });
});
