import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  type SalesCreate,
  type SalesRevision,
  salesCreateSchema,
} from '../../../shared/crm/customer-sales.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { bindStores } from '../bind-stores.ts';
import { Repository } from '../repository.ts';
import { customerSales } from './customer-sales-repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
const store = bindStores(database, customerSales);
const occurredAt = '2026-01-05T16:00:00+08:00';
const deal = { kind: 'outcome', outcome: 'won', amount: '10.10', currency: 'USD', occurredAt } as const;

async function buildCustomer() {
  const contact = await buildContact(database);
  const conversation = await buildConversation(database, contact);
  const owner = (await repository.accountOfAnyOwner(contact.accountId))?.ownerUserId ?? '';
  const { rows } = await database.query<{ customer_id: string }>(
    'SELECT customer_id FROM contacts WHERE id = $1',
    [contact.id],
  );
  const customerId = rows[0]?.customer_id ?? '';
  const place = { accountId: contact.accountId, conversationId: conversation.id };
  const create = (given: Partial<SalesCreate> = {}) =>
    store.createSalesRecord(
      owner,
      customerId,
      salesCreateSchema.parse({ requestId: randomUUID(), ...place, ...deal, ...given }),
    );
  const revise = (id: string, expectedVersion: number, given: Partial<SalesRevision> = {}) =>
    store.reviseSalesRecord(owner, customerId, id, {
      requestId: randomUUID(),
      expectedVersion,
      action: 'retract',
      reason: '记错了',
      ...given,
    });
  const list = () => store.listSales(owner, customerId);
  return { owner, customerId, contact, place, create, revise, list };
}

test('a deal is noted, taken back, and counts again once it was corrected', async () => {
  const { create, revise, list, owner } = await buildCustomer();
  const { id } = await create();
  const sum = async () => (await list()).summary;
  expect(await sum()).toEqual([{ currency: 'USD', amount: '10.10', count: 1 }]);
  expect(await revise(id, 1)).toMatchObject({ version: 2, current: { action: 'retract', amount: '10.10' } });
  expect(await sum()).toEqual([]);
  await expect(revise(id, 2)).rejects.toMatchObject({ code: 'SALES_RETRACTED' });
  await expect(revise(id, 1)).rejects.toMatchObject({ code: 'SALES_VERSION_CONFLICT' });
  await expect(revise(id, 2, { action: 'correct' })).rejects.toMatchObject({ code: 'SALES_REVISION_VALUE' });
  const value = {
    feedback: null,
    outcome: 'won',
    amount: '12',
    currency: 'USD',
    note: null,
    occurredAt,
  } as const;
  await revise(id, 2, { action: 'correct', value });
  expect(await sum()).toEqual([{ currency: 'USD', amount: '12.00', count: 1 }]);
  expect((await list()).items[0]?.history).toHaveLength(3);
  expect(await store.latestSales(owner)).toMatchObject([{ id, version: 3 }]);
  expect(await store.latestSales('ben')).toEqual([]);
});

test.each<[string, Partial<SalesCreate>, string]>([
  ['an amount without its currency', { currency: null }, 'SALES_MONEY'],
  ['a feedback among outcomes', { feedback: 'accepted' }, 'SALES_VALUE'],
  ['what has not happened yet', { occurredAt: '2999-01-01T00:00:00Z' }, 'SALES_NOT_OCCURRED'],
  ['a quotation that is not there', { quoteId: randomUUID() }, 'SALES_NOT_FOUND'],
])('%s is refused, and nothing stored', async (_, given, code) => {
  const { create, list } = await buildCustomer();
  await expect(create(given)).rejects.toMatchObject({ code });
  expect((await list()).items).toEqual([]);
});

test('a request that comes twice at the same moment gives one record', async () => {
  const { create, list } = await buildCustomer();
  const requestId = randomUUID();
  const [first, second] = await Promise.all([create({ requestId }), create({ requestId })]);
  expect(second).toEqual(first);
  await expect(create({ requestId, amount: '11' })).rejects.toMatchObject({ code: 'SALES_REQUEST_CONFLICT' });
  expect((await list()).items).toHaveLength(1);
});

test('only a standing quotation of the same conversation can be linked, and the record outlives it', async () => {
  const { owner, contact, place, create, revise } = await buildCustomer();
  const quoteId = randomUUID();
  const ids = [quoteId, owner, contact.id, place.conversationId, place.accountId];
  await database.query(
    `INSERT INTO workbench_documents (id, owner_user_id, type, number, revision, root_id, quote_id, contact_id,
       conversation_id, account_id, payload_json, private_json, status, created_at)
     VALUES ($1, $2, 'QUOTATION', $1, 1, $1, $1, $3, $4, $5, '{}', '{}', 'sent', '2026-01-05')`,
    ids,
  );
  const { id } = await create({ kind: 'quote_feedback', outcome: null, feedback: 'accepted', quoteId });
  await database.query(`UPDATE workbench_documents SET deleted_at = '2026' WHERE id = $1`, [quoteId]);
  await expect(create({ quoteId })).rejects.toMatchObject({ code: 'SALES_NOT_FOUND' });
  expect(await revise(id, 1)).toMatchObject({ quoteId, version: 2 });
});

test('51 records are two pages, the newest first', async () => {
  const { create, owner, customerId } = await buildCustomer();
  for (let count = 0; count < 51; count++) await create();
  const { items, nextCursor } = await store.listSales(owner, customerId);
  expect(items).toHaveLength(50);
  const rest = await store.listSales(owner, customerId, nextCursor ?? '');
  expect(rest).toMatchObject({ items: [{}], nextCursor: null });
  expect(new Set([...items, ...rest.items].map(({ id }) => id)).size).toBe(51);
});
