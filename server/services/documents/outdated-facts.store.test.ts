import { expect, test } from 'vitest';
import type { DocumentSettings } from '../../../shared/documents/document-defaults.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import type { OutdatedFacts } from '../../../shared/documents/outdated-facts.ts';
import type { Product } from '../../../shared/products/product.ts';
import { randomPhone } from '../../../test/builders/contacts.ts';
import { freightRates } from '../../../test/builders/freight.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { openQuotation } from '../../../test/builders/quotation.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { documentRepository } from '../../db/documents/document-repository.ts';

const database = await testDatabase();
const documents = '/workbench/documents';
const allTrue: OutdatedFacts = {
  newer: null,
  missed: null,
  phone: null,
  buyer: null,
  supplierPlace: null,
  supplierTraces: null,
  prices: [],
  present: {},
};

/** A quotation for pumps at 20 dollars, which cost 11 and the freight. */
async function openQuoted() {
  const sale = await openQuotation(database);
  const { ask, addProduct, confirmedLine, create, workbench, owner } = sale;
  const defaults: DocumentSettings = (await ask('GET', `${documents}/defaults`)).body;
  const bank = { bankName: 'Bank of Ningbo', bankAccount: '1234', swift: 'BKNBCN2N' };
  const seller = { name: 'Acme Export', address: 'Ningbo', contact: '' };
  const setDefaults = (given: Partial<DocumentSettings>) =>
    ask('PUT', `${documents}/defaults`, { ...defaults, ...bank, seller, ...given });
  await setDefaults({});
  const pump = await addProduct('P-1');
  return {
    ...sale,
    pump,
    setDefaults,
    async quote(price: number, request?: object): Promise<TradeDocument> {
      const line = await confirmedLine(pump, request, price);
      const confirmation = { ...line.confirmation, belowFloorConfirmed: true };
      const { body } = await create([{ ...line, confirmation }]);
      return body;
    },
    async setPump(given: Partial<Product>) {
      const product = await workbench.getProduct(owner, pump.id);
      return workbench.updateProduct(owner, pump.id, { ...product, ...given } as Product);
    },
    outdated: async (id: string): Promise<OutdatedFacts> =>
      (await ask('GET', `${documents}/${id}/outdated`)).body,
    next: async (id: string, step: string, body?: object): Promise<TradeDocument> =>
      (await ask('POST', `${documents}/${id}/${step}`, body)).body,
  };
}

test('nothing is said of a document in which all is true', async () => {
  const { quote, outdated, next } = await openQuoted();
  const { id } = await quote(20);
  const invoice = await next(id, 'convert', { type: 'PI' });
  const special = await quote(5, { concession: { exwUnitPrice: 20 } });
  expect(await Promise.all([invoice, special].map((document) => outdated(document.id)))).toEqual([
    allTrue,
    allTrue,
  ]);
});

test('a service outside that hangs keeps nobody waiting, and a supplier’s price of last year no longer counts', async () => {
  const { quote, outdated, ask, services, conversation, owner } = await openQuoted();
  await ask('PUT', '/workbench/freight', freightRates);
  const freight = { origin: '桂林', destination: '深圳盐田港', totalCbm: 8 };
  const { id } = await quote(5, { freight, concession: { exwUnitPrice: 20 } });
  // The rates are of yesterday.
  await database.query('UPDATE exchange_rates SET fetched_at = $2 WHERE owner_user_id = $1', [
    owner,
    '2026-01-01T00:00:00.000Z',
  ]);
  const asked = services.asked.length;
  services.mood = 'silent';
  expect((await outdated(id)).prices).toEqual([]);

  const store = documentRepository(database);
  const { document, details } = await store.raw(owner, id);
  const [decision] = details.pricingDecisions as object[];
  const { accountId, contactId, id: conversationId } = conversation;
  const old = await store.create(
    owner,
    'QUOTATION',
    document.payload,
    { accountId, contactId, conversationId },
    { ...details, pricingDecisions: [{ ...decision, confirmedAt: '2025-12-01T00:00:00.000Z' }] },
  );
  expect((await outdated(old.id)).prices).toMatchObject([{ model: 'P-1', unitPrice: 5 }]);
  expect(services.asked.length).toBe(asked);
});

test('a price that no longer pays for the goods is named, whatever day the paper bears', async () => {
  const { quote, outdated, next, setPump, confirmedLine, pump, ask } = await openQuoted();
  const good = await quote(20);
  await setPump({ exwPrice: 200 });
  const { body } = await ask('POST', `/workbench/products/${pump.id}/quote-calculation`, {
    ...(await confirmedLine(pump)).calculation,
  });
  const { costPerUnit: breakEven } = body;
  expect(breakEven).toBeGreaterThan(20);
  const invoice = await next(good.id, 'convert', { type: 'PI' });
  for (const { id } of [await next(good.id, 'copy'), await next(good.id, 'renew', {}), invoice]) {
    expect((await outdated(id)).prices).toEqual([{ model: 'P-1', unitPrice: 20, breakEven }]);
  }
  const list = await next(invoice.id, 'convert', { type: 'PL' });
  expect((await outdated(list.id)).prices).toEqual([]);
});

test('a loss that was agreed to is named once it has grown, and a commission may make one', async () => {
  const { quote, outdated, setPump } = await openQuoted();
  // A pump costs eleven dollars.
  const [loss, profit] = [await quote(10), await quote(11.5)];
  const pricesAt = async (given: Partial<Product>) => {
    await setPump(given);
    const found = await Promise.all([loss, profit].map(({ id }) => outdated(id)));
    return found.map(({ prices }) => prices.length);
  };
  expect(await pricesAt({ exwPrice: 81 })).toEqual([0, 0]);
  expect(await pricesAt({ exwPrice: 83 })).toEqual([1, 0]);
  expect(await pricesAt({ exwPrice: 80, commissionRate: 5 })).toEqual([1, 1]);
  // It counted when this one was agreed to.
  const known = await quote(11.5);
  expect((await outdated(known.id)).prices).toEqual([]);
});

test('a printed price of a larger quantity is named as well once it is a loss, whatever margins are allowed', async () => {
  const { quote, outdated, next, setPump, ask, pump } = await openQuoted();
  const bands = [100, 500, 1000].map((qty) => ({ qty, marginPercent: 10 }));
  const request = { qty: 100, currency: 'USD', customMargin: 12 };
  await ask('POST', `/workbench/products/${pump.id}/quantity-tiers/save`, { request, bands });
  const first = await quote(20, { customMargin: 12 });
  expect(await outdated(first.id)).toEqual(allTrue);
  const { business } = (await ask('GET', '/workbench/settings')).body;
  const marginTiers = { ...business.marginTiers, allowCustom: false };
  await ask('PATCH', '/workbench/settings/business', { ...business, marginTiers });
  // Without the way to the port a pump costs twelve dollars by now.
  await setPump({ exwPrice: 96 });
  const renewed = await next(first.id, 'renew', {});
  expect((await outdated(renewed.id)).prices).toMatchObject([
    { model: 'P-1 500+ pcs', breakEven: 12.2 },
    { model: 'P-1 1000+ pcs', breakEven: 12.1 },
  ]);
  const payload = { ...renewed.payload, showQuantityPrices: false };
  const hidden = await next(renewed.id, 'revise', { payload });
  expect((await outdated(hidden.id)).prices).toEqual([]);
  await setPump({ exwPrice: 200 });
  expect((await outdated(hidden.id)).prices).toMatchObject([{ model: 'P-1', unitPrice: 20 }]);
});

test('what was typed for a truck of many pieces pays for the larger quantities, also before sending', async () => {
  const { quote, outdated, ask, pump, setFees } = await openQuoted();
  await setFees({ inlandFreight: 80_000, exportCustoms: 0, portCharges: 0, loadingCost: 0 });
  const typed = { inlandPerOrder: 100 };
  const bands = [100, 500, 1000].map((qty) => ({ qty, marginPercent: 10 }));
  const request = { qty: 1000, currency: 'USD', ...typed };
  await ask('POST', `/workbench/products/${pump.id}/quantity-tiers/save`, { request, bands });
  const { id, payload } = await quote(20, typed);
  expect(payload.lines[0]?.quantityPrices).toHaveLength(3);
  expect((await outdated(id)).prices).toEqual([]);
});

test('a former account and company are named with the present ones, and an account changes as a whole', async () => {
  const { quote, outdated, next, setDefaults } = await openQuoted();
  const { id, payload } = await quote(20);
  const invoice = await next(id, 'convert', { type: 'PI' });
  const seller = { name: 'Acme Trading', address: '', contact: 'Li' };
  await setDefaults({ bankName: 'Bank of China', bankAccount: '99', swift: '', seller });
  const { present } = await outdated(invoice.id);
  expect(present).toEqual({
    seller: { ...payload.seller, name: 'Acme Trading' },
    ...{ bankName: 'Bank of China', bankAccount: '99', swift: '' },
  });
  const corrected = await next(invoice.id, 'revise', { payload: { ...invoice.payload, ...present } });
  expect(await outdated(corrected.id)).toEqual(allTrue);
  // What the owner has never set says nothing against the document.
  await setDefaults({ bankName: '', bankAccount: '', swift: '', seller });
  expect((await outdated(id)).present).toMatchObject({ seller: { name: 'Acme Trading' } });
  expect((await outdated(corrected.id)).present).toEqual({});
});

test('where a product comes from is named before a customer reads it as the place to fetch the goods', async () => {
  const { addProduct, confirmedLine, create, outdated, next, ask } = await openQuoted();
  const place = '永康市五金城 8 号 王厂长';
  const pump = await addProduct('P-2', { default_origin: place });
  const quoted = async (incoterm: string, destination: string) =>
    outdated((await create([await confirmedLine(pump, { incoterm })], { destination })).body.id);
  const line = await confirmedLine(pump, { incoterm: 'EXW' });
  const { id } = (await create([line], { destination: place })).body;
  const invoice = await next(id, 'convert', { type: 'PI' });
  const said = () => Promise.all([id, invoice.id].map(async (one) => (await outdated(one)).supplierPlace));
  expect(await said()).toEqual([place, place]);
  // From then on the customer knows it.
  await database.query("UPDATE workbench_documents SET status = 'sent' WHERE id = $1", [id]);
  expect(await said()).toEqual([place, null]);
  expect((await quoted('EXW', 'Our warehouse, Yiwu')).supplierPlace).toBeNull();
  const { business } = (await ask('GET', '/workbench/settings')).body;
  const origins = [{ name: '工厂', address: place, isDefault: true }];
  await ask('PATCH', '/workbench/settings/business', { ...business, origins });
  expect((await quoted('EXW', place)).supplierPlace).toBeNull();
});

test('specifications are printed as they were written, and those that may lead to a supplier are named first', async () => {
  const { addProduct, confirmedLine, create, outdated, next, ask } = await openQuoted();
  const identity = { company: 'Lucky Export Co., Ltd', website: 'https://www.lucky.example/en' };
  const saved = { categories: '', markets: [], role: 'beginner', ...identity };
  expect((await ask('PATCH', '/workbench/settings/identity', saved)).status).toBe(200);
  const specifications = '厂家质保：2年\nWarranty by Lucky Export Co., Ltd, www.lucky.example';
  const texts = [specifications, `${specifications}\nBattery by Foo Co., Ltd, 280Ah cells; 6000 cycles`];
  const lines = [];
  for (const [index, text] of texts.entries()) {
    const product = await addProduct(`B-${index}`, { specifications: text });
    lines.push(await confirmedLine(product, { shipmentQty: 200 }));
  }
  const { id, payload }: TradeDocument = (await create(lines)).body;
  expect(payload.lines.map((line) => line.specifications)).toEqual(texts);
  const invoice = await next(id, 'convert', { type: 'PI' });
  const { id: contract } = await next(invoice.id, 'convert', { type: 'CONTRACT' });
  const papers = [id, invoice.id, contract];
  const said = () => Promise.all(papers.map(async (one) => (await outdated(one)).supplierTraces));
  expect(await said()).toEqual(['B-1', 'B-1', 'B-1']);
  await database.query("UPDATE workbench_documents SET status = 'sent' WHERE id = $1", [id]);
  expect(await said()).toEqual(['B-1', null, null]);
});

test('an earlier version names the latest that still counts', async () => {
  const { quote, outdated, next } = await openQuoted();
  const first = await quote(20);
  const edited = { payload: { ...first.payload, marks: 'N/M' } };
  const second = await next(first.id, 'revise', edited);
  const third = await next(second.id, 'revise', edited);
  expect((await outdated(first.id)).newer).toEqual(third);
  await next(third.id, 'void');
  expect((await outdated(first.id)).newer).toEqual(second);
  expect((await outdated(second.id)).newer).toBeNull();
});

test('what another window changed is named in the version that was saved after it', async () => {
  const { quote, outdated, next, ask } = await openQuoted();
  const first = await quote(20);
  const [line] = first.payload.lines;
  const cheaper = { ...first.payload, lines: [{ ...line, unitPrice: 19 }] };
  const confirmation = { priceConfirmed: true };
  const agreed = await next(first.id, 'revise', { payload: cheaper, confirmation });
  const other = await quote(20);
  expect(await outdated(other.id)).toEqual(allTrue);
  // This window still shows the first one.
  const later = await next(first.id, 'revise', { payload: { ...first.payload, leadTime: '45 days' } });
  const missed = { version: agreed, changes: ['单价', '行金额', '总额'] };
  expect(await outdated(later.id)).toEqual({ ...allTrue, missed });
  const marked = await next(later.id, 'revise', { payload: { ...later.payload, marks: 'N/M' } });
  expect((await outdated(marked.id)).missed).toEqual(missed);
  // Once it has all of them, or the other one no longer counts, nothing is said.
  const whole = { ...marked.payload, lines: cheaper.lines };
  const complete = await next(marked.id, 'revise', { payload: whole, confirmation });
  expect(await outdated(complete.id)).toEqual(allTrue);
  await ask('POST', `${documents}/${complete.id}/void`);
  await ask('POST', `${documents}/${agreed.id}/void`);
  expect(await outdated(marked.id)).toEqual(allTrue);
});

test('an invoice names the lower price that its customer was sent since', async () => {
  const { quote, outdated, next } = await openQuoted();
  const first = await quote(20);
  const invoice = await next(first.id, 'convert', { type: 'PI' });
  const [line] = first.payload.lines;
  const lines = [{ ...line, unitPrice: 19 }];
  const confirmation = { priceConfirmed: true };
  const second = await next(first.id, 'revise', { payload: { ...first.payload, lines }, confirmation });
  // Nobody but the owner has seen it yet.
  expect(await outdated(invoice.id)).toEqual(allTrue);
  const setSent = (id: string) =>
    database.query("UPDATE workbench_documents SET status = 'sent' WHERE id = $1", [id]);
  await setSent(second.id);
  const { missed } = await outdated(invoice.id);
  expect(missed).toMatchObject({ version: { id: second.id }, changes: ['单价'] });
  const payload = { ...invoice.payload, lines };
  const corrected = await next(invoice.id, 'revise', { payload, confirmation });
  expect(await outdated(corrected.id)).toEqual(allTrue);
  expect(await outdated((await next(second.id, 'convert', { type: 'PI' })).id)).toEqual(allTrue);
  // The customer has that one already: what follows is for the same order, at its last price.
  await setSent(invoice.id);
  const contract = await next(invoice.id, 'convert', { type: 'CONTRACT' });
  expect(await outdated(contract.id)).toEqual(allTrue);
  await setSent(corrected.id);
  expect((await outdated(contract.id)).missed).toMatchObject({
    version: { id: corrected.id },
    changes: ['单价'],
  });
});

test('a document for a number that was corrected goes on in the chat with the present one', async () => {
  const { quote, outdated, next, ask, conversation, repository } = await openQuoted();
  const { id, payload } = await quote(20);
  const { accountId, contactId, contactPhone: former } = conversation;
  expect(payload.buyer.contact).toBe(former);
  const phone = randomPhone();
  await ask('PATCH', `/contacts/${contactId}/details`, { phone, company: '' });
  expect(await outdated(id)).toEqual({ ...allTrue, phone });
  const moved = await next(id, 'readdress');
  const { body: chat } = await ask('POST', `/contacts/${contactId}/conversation`);
  expect(moved).toMatchObject({
    revision: 2,
    conversationId: chat.id,
    payload: { buyer: { ...payload.buyer, contact: phone } },
  });
  expect(await outdated(moved.id)).toEqual(allTrue);
  // Who still writes from the former number is answered there.
  await buildMessage(database, conversation);
  expect((await outdated(id)).phone).toBeNull();
  await repository.upsertContact({ accountId, phone: former, source: 'whatsapp_web', origin: 'manual' });
  expect((await outdated(id)).phone).toBe(phone);
});

test('a document whose chat was deleted stays here, and leads back to it', async () => {
  const { quote, outdated, next, ask, conversation } = await openQuoted();
  const { id } = await quote(20);
  await ask('PATCH', `/conversations/${conversation.id}/list`, { action: 'hide' });
  await ask('DELETE', `/conversations/${conversation.id}`);
  expect((await ask('POST', `${documents}/${id}/send`, { confirmed: true })).body.code).toBe(
    'CONVERSATION_NOT_FOUND',
  );
  expect((await ask('GET', `${documents}/${id}`)).body).toMatchObject({ status: 'failed', canRetry: true });
  expect(await outdated(id)).toEqual({ ...allTrue, phone: conversation.contactPhone });
  const moved = await next(id, 'readdress');
  expect(await outdated(moved.id)).toEqual(allTrue);
  expect((await ask('GET', '/conversations')).body).toMatchObject([{ id: moved.conversationId }]);
});
