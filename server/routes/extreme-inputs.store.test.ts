/*
 * Sends the routes values at the very edge of what they take: instants around the years 0, 1 and
 * 9999, half a surrogate pair and an id one character too long. The tests share one database and
 * one set of routes, and each request goes through a served route, so the status seen is the one a
 * caller gets.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildContact } from '../../test/builders/contacts.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { testDatabase } from '../../test/engines/test-database.ts';

const database = await testDatabase();
const { routes, repository } = await serverRoutes(database);

/**
 * Builds a new contact on each call and serves the shared routes as the user who owns that
 * contact's account.
 */
async function startWithCustomer() {
  const contact = await buildContact(database);
  const account = await repository.accountOfAnyOwner(contact.accountId);
  return { contact, ...(await serveRoutes(routes, account?.ownerUserId ?? '')) };
}

const now = '2026-01-05T09:00:00Z';

// The last two fall outside the years 1 to 9999 only once their offset is applied: the second is
// 16:00 UTC on the last day of year 0, the third 07:59:59 UTC on the first day of year 10000.
test.each(['0000-12-31T00:00:00Z', '0001-01-01T00:00:00+08:00', '9999-12-31T23:59:59-08:00'])(
  'no customer’s history has a place at %s',
  async (at) => {
    const { contact, ask } = await startWithCustomer();
    const { customerId, accountId } = contact;
    // ISO strings with four-digit years sort as text in order of time, so an instant before now
    // becomes the start and a later one the end. The range is thus never refused merely for
    // running backwards.
    const range = new URLSearchParams(at < now ? { start: at, end: now } : { start: now, end: at });
    const cursor = Buffer.from(JSON.stringify({ at, id: 'message:1' })).toString('base64url');
    for (const answer of [
      await ask('POST', '/crm/followup-events', { customerId, accountId, kind: 'call', occurredAt: at }),
      await ask('GET', `/crm/analytics?${range}`),
      await ask('GET', `/crm/overview/activity?metric=followedCustomers&period=custom&${range}`),
      await ask('GET', `/crm/customers/${customerId}/timeline?cursor=${cursor}`),
    ]) {
      expect(answer).toMatchObject({ status: 400 });
    }
  },
);

test('figures are given also where there was no time before them', async () => {
  const { ask } = await startWithCustomer();
  // Both ranges are longer than the time between year 1 and their start: the first spans 2024
  // years with one year before it. A previous range of equal length can't fit, so it is expected
  // to begin at year 1.
  for (const range of [`start=0002-01-01T00:00:00Z&end=${now}`, `start=${now}&end=9999-12-31T00:00:00Z`]) {
    const answer = await ask('GET', `/crm/overview/activity?metric=newCustomers&period=custom&${range}`);
    expect(answer).toMatchObject({
      status: 200,
      body: { previousRange: { start: '0001-01-01T00:00:00.000Z' } },
    });
  }
});

test('half an emoji and an endless id are refused', async () => {
  const { ask } = await serveRoutes(routes, randomUUID());
  const search = (query: string) => ask('POST', '/workbench/pricing/hs/search', { query });
  // The first query ends in a whole emoji, the second in the first half of its surrogate pair,
  // which has no UTF-8 form.
  expect([(await search('保温杯 😀')).status, (await search('保温杯 \ud83d')).status]).toEqual([200, 400]);
  const confirm = (id: string) => ask('POST', '/training/library/confirm', { ids: [id], action: 'confirm' });
  expect([(await confirm('a'.repeat(191))).status, (await confirm('a'.repeat(192))).status]).toEqual([
    200, 400,
  ]);
});
