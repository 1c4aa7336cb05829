import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { emptyProduct } from '../../shared/products/product.ts';
import { buildAccessWorld } from '../../test/builders/access-world.ts';
import { openQuotation } from '../../test/builders/quotation.ts';
import { draftInput, draftLine } from '../../test/builders/quotation-draft.ts';
import { testDatabase } from '../../test/engines/test-database.ts';

const database = await testDatabase();

test('a draft is saved with products that exist, and goes with its account', async () => {
  const { ask, workbench, owner, conversation, account } = await buildAccessWorld(database);

  const newProduct = () => workbench.createProduct(owner, { ...emptyProduct, model: 'A-1', name: '水泵' });
  const [pump, valve] = [await newProduct(), await newProduct()];
  const drafts = '/workbench/quotation-drafts';
  const lines = [draftLine(pump.id), draftLine(valve.id)];
  const draft = draftInput({ conversationId: conversation.id, lines });
  const { body } = await ask('POST', drafts, draft);
  expect(body).toMatchObject({ ...draft, revision: 1 });

  await workbench.deleteProduct(owner, valve.id);
  const path = `${drafts}/${body.id}`;
  expect(await ask('PUT', path, { draft, revision: 1 })).toMatchObject({
    status: 404,
    body: { error: '产品已删除或无权访问，请移除该产品后保存' },
  });
  const shorter = { ...draft, lines: [draftLine(pump.id)] };
  expect(await ask('PUT', path, { draft: shorter, revision: 1 })).toMatchObject({ body: { revision: 2 } });
  const twice = { ...draft, lines: [draftLine(pump.id), draftLine(pump.id, 5)] };
  expect([
    (await ask('POST', drafts, twice)).status,
    (await ask('GET', `${drafts}?owner=1`)).status,
    (await ask('POST', drafts, draftInput({ conversationId: randomUUID() }))).status,
  ]).toEqual([400, 400, 404]);

  const kept = (await ask('POST', drafts, draftInput())).body;
  const { body: impact } = await ask('GET', `/accounts/${account.id}/removal-impact`);
  expect(impact).toMatchObject({ drafts: 1 });
  const { impactToken } = impact;
  const removal = { requestId: randomUUID(), acknowledged: true, impactToken };
  const confirmation = account.phone || account.name;
  const removed = await ask('POST', `/accounts/${account.id}/delete-local`, { ...removal, confirmation });
  expect(removed.body).toMatchObject({ deleted: true, cleanupPending: false });
  expect((await ask('GET', drafts)).body).toEqual([kept]);
});

test('a draft keeps what its confirmed price rests on, wherever each cost comes from', async () => {
  const { ask, addProduct } = await openQuotation(database);
  const pump = await addProduct('P-1', { qtyTiers: [{ minQty: 1, maxQty: 500, basePrice: 60 }] });
  const request = { qty: 100, currency: 'USD', incoterm: 'FOB' };
  const { body: quote } = await ask('POST', `/workbench/products/${pump.id}/quote-calculation`, request);
  const { pricing, ...line } = draftLine(pump.id);
  const lines = [{ ...line, pricing: { ...pricing, costItems: quote.costItems } }];
  const { body } = await ask('POST', '/workbench/quotation-drafts', { ...draftInput(), lines });
  expect(body.lines).toEqual(lines);
});
