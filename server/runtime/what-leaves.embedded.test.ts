import { tmpdir } from 'node:os';
import ExcelJS from 'exceljs';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import type { DocumentLine } from '../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../shared/documents/document-types.ts';
import { shipmentFeeKeys } from '../../shared/pricing/shipment-fees.ts';
import { randomPhone } from '../../test/builders/contacts.ts';
import { openReception } from '../../test/builders/reception.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { startModelServer } from '../../test/stand-ins/model-server.ts';
import { knowledgeRepository } from '../db/knowledge/knowledge-repository.ts';
import { readProductDocument } from '../services/products/product-document.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());

/** What the owner calls the customer, notes of them, the supplier, costs, and what was agreed with somebody else. */
const secrets = /老赖|砍价狠|NOTE|SUPPLIER|supplier\.example|0574|7\.777\d|Zeta|4\.4441/g;

/** A customer who asks for a pump, and an owner who knows more of both than may be told. */
async function openTrade() {
  const world = await openReception(database, models, { provider: 'meta', importsFolder: tmpdir() });
  const { ask, accountId, owner, repository, write } = world;
  const { body: defaults } = await ask('GET', '/workbench/documents/defaults');
  const seller = { name: 'Acme Export', address: 'Ningbo', contact: 'sales@acme.example' };
  const usual = { seller, leadTime: '30 days', settlementInstructions: 'L/C', loadingPort: 'Ningbo' };
  await ask('PUT', '/workbench/documents/defaults', { ...defaults, ...usual });
  const fees = shipmentFeeKeys.map((key) => [key, { amount: 0, currency: 'CNY', basis: 'perOrder' }]);
  await ask('PUT', '/workbench/fee-templates', { fees: Object.fromEntries(fees) });
  const pump = await world.addProduct({
    model: 'P-1',
    name: 'Pump',
    unit: 'pcs',
    exwPrice: 7.7771,
    qtyTiers: [{ minQty: 1, maxQty: null, basePrice: 7.7772 }],
    cartonQty: 10,
    default_origin: 'SUPPLIER, Wenzhou Road 8, 0574-8888',
    specifications: 'Steel pump',
    packaging: '进价 7.7773；Carton. Manufacturer: SUPPLIER. Tel: 0574-8765 4321',
    specs: { 生产厂家: 'SUPPLIER', 出厂价: '7.7774', Colour: 'red' },
    images: ['https://supplier.example/pump.jpg'],
  });

  async function quote(conversationId: string, documentTerms: object = {}): Promise<TradeDocument> {
    const calculation = { qty: 100, currency: 'CNY', incoterm: 'FCA', shipmentQty: 100 };
    const path = `/workbench/products/${pump.id}/quote-calculation`;
    const { body } = await ask('POST', path, calculation);
    const suggestedPrice = body.tiers.target.unitPrice;
    const confirmation = { priceConfirmed: true, suggestedPrice, quotedPrice: 99 };
    const lines = [{ productId: pump.id, qty: 100, calculation, confirmation }];
    const order = { conversationId, currency: 'CNY', lines, documentTerms };
    return (await ask('POST', '/workbench/documents/from-products', order)).body;
  }
  await knowledgeRepository(database).create(owner, {
    data: {
      kind: 'case',
      scene: 'Pump price',
      customerSay: 'How much is the pump?',
      blocker: '价格',
      response: 'Ask for the quantity.',
      result: '未知',
      reusableLines: [],
      source: { author: '老赖', title: 'AI 草稿采纳', url: '' },
    },
  });
  const other = await write('We are Zeta and pay 4.4441', { from: randomPhone() });
  await quote(other.conversationId, { marks: 'Zeta', shippingTerms: 'Special price for Zeta only' });
  await world.until('review');

  const question = await write('Do you have the pump P-1? How much for 100 pcs?');
  const chat = `/conversations/${question.conversationId}`;
  const { contactId = '', contactPhone = '' } =
    (await repository.getConversation(owner, question.conversationId)) ?? {};
  const named = { accountId, phone: contactPhone, displayName: '巴西 Ana 砍价狠', source: 'meta' as const };
  await repository.upsertContact(named);
  await ask('PATCH', `/contacts/${contactId}/alias`, { alias: '老赖' });
  await ask('PATCH', `${chat}/client-panel`, { blocker: 'NOTE' });
  await ask('POST', `${chat}/client-tasks`, { text: 'NOTE' });
  return { ...world, question, chat, named, quote };
}

test('papers, messages and photos tell a customer nothing that only the owner may know', async () => {
  const { ask, accountId, chat, graph, owner, question, quote, routes } = await openTrade();
  const { url } = await serveRoutes(routes, owner);
  const documents = '/workbench/documents';
  const first = await quote(question.conversationId);
  const lines = first.payload.lines.map((line: DocumentLine) => ({ ...line, incoterm: 'EXW' }));
  const confirmation = { priceConfirmed: true, belowFloorConfirmed: true };
  const onTerm = { payload: { ...first.payload, lines }, confirmation };
  const { body: atFactory } = await ask('POST', `${documents}/${first.id}/revise`, onTerm);
  expect(atFactory.payload).toMatchObject({ destination: '', buyer: { name: '' } });

  const papers = [first, atFactory];
  const buyer = { name: 'Souza Ltda', address: 'Santos', contact: '' };
  for (const [type, source] of [
    ['PI', first],
    ['PL', first],
    ['CONTRACT', undefined],
  ] as const) {
    const { id } = source ?? papers[2] ?? first;
    const { body: preview } = await ask('POST', `${documents}/${id}/convert-preview`, { type });
    const payload = { ...preview.payload, buyer };
    papers.push((await ask('POST', `${documents}/${id}/convert`, { type, payload })).body);
  }
  const leaving: string[] = [];
  for (const { id } of papers) {
    expect((await ask('POST', `${documents}/${id}/send`, { confirmed: true })).body.status).toBe('sent');
    const workbook = new ExcelJS.Workbook();
    const bytes = await (await fetch(`${url}${documents}/${id}/xlsx`)).arrayBuffer();
    await workbook.xlsx.load(bytes);
    leaving.push(JSON.stringify(workbook.worksheets.map((sheet) => sheet.getSheetValues())));
  }

  const { body: catalogue } = await ask('GET', `${chat}/client-panel/catalogue`);
  const message = { accountId, clientMessageId: 'the catalogue', body: catalogue.text };
  expect((await ask('POST', `${chat}/messages`, message)).status).toBe(201);
  const photo = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'red' } })
    .withExif({ IFD0: { Make: 'SUPPLIER' } })
    .jpeg()
    .toBuffer();
  const upload = new URLSearchParams({
    accountId,
    clientMessageId: 'the photo',
    kind: 'image',
    fileName: 'a.jpg',
    mimeType: 'image/jpeg',
  });
  const sent = await fetch(`${url}${chat}/media?${upload}`, {
    method: 'POST',
    body: new Blob([new Uint8Array(photo)], { type: 'image/jpeg' }),
  });
  expect(sent.status).toBe(201);

  for (const { body } of graph.requests) {
    for (const part of Object.values(body)) {
      const bytes = part instanceof Blob ? Buffer.from(await part.arrayBuffer()) : undefined;
      const isPaper = bytes?.toString('latin1', 0, 4) === '%PDF';
      const text = isPaper ? (await readProductDocument(bytes, '.pdf', '')).text : bytes?.toString('latin1');
      leaving.push(text ?? JSON.stringify(part));
    }
  }
  expect(leaving.join('\n').match(secrets)).toBeNull();
  expect(leaving.filter((text) => text.includes('Steel pump')).length).toBeGreaterThanOrEqual(papers.length);
});

test('no model reads it either, whatever it is asked for', async () => {
  const { ask, accountId, chat, named, question, saveSettings, until } = await openTrade();
  await ask('POST', '/contacts', { accountId, phone: named.phone, displayName: '老赖' });
  await until('review');
  const { body: providers } = await ask('GET', '/ai/providers');
  const providerId = providers[0].id;
  await ask('PUT', '/ai/default-provider', { providerId });
  await ask('POST', `${chat}/ai-draft`, { trigger: 'manual' });
  await ask('POST', `/messages/${question.id}/explain`, {});
  await ask('POST', `/messages/${question.id}/translations`);
  await saveSettings({ enabled: false });
  const examples = [{ inbound: 'Warranty?', reply: 'Two years' }];
  const { body: style } = await ask('POST', '/training/profiles/import', { name: 'Style', examples });
  const always = { activeHoursStart: 0, activeHoursEnd: 0, minIntervalMinutes: 0 };
  const auto = {
    enabled: true,
    mode: 'draft',
    engine: 'ai',
    providerId,
    profileId: style.profile.id,
    ...always,
  };
  await ask('PUT', '/auto-chat/settings', auto);
  const seen = { messages: [{ direction: 'inbound', body: 'How much is P-1?' }], accountId };
  const contact = { name: named.displayName, phone: named.phone };
  await ask('POST', '/auto-chat/run', {});
  await ask('POST', '/auto-chat/compose', { ...seen, contact, engine: 'ai' });
  await ask('POST', '/call-suggest', { ...seen, contact, engine: 'ai' });

  const aboutThis = models.calls().filter(({ userText }) => !userText.includes('We are Zeta'));
  const features = ['reception', 'draft', 'explanation', 'translation', 'structured'];
  expect(aboutThis.map(({ feature }) => feature)).toEqual(expect.arrayContaining(features));
  expect(JSON.stringify(aboutThis)).toContain('Ask for the quantity.');
  const read = aboutThis.map(({ body }) => JSON.stringify(body)).join('\n');
  expect(read.match(secrets)).toBeNull();
});
