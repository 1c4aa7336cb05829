import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { dateAfter } from '../../../shared/calendar-day.ts';
import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type { DocumentType } from '../../../shared/documents/document-types.ts';
import { emptyProduct } from '../../../shared/products/product.ts';
import { buildDocumentCustomer, buildDocumentLine } from '../../../test/builders/documents.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const database = await testDatabase();
const { routes, documentToday, workbench } = await serverRoutes(database);
const today = documentToday();

/** An owner with a quotation that is valid for one more day. */
async function buildQuotation(payload: Partial<DocumentPayload> = {}) {
  const customer = await buildDocumentCustomer(database);
  const { ask } = await serveRoutes(routes, customer.owner);
  const quotation = await customer.create('QUOTATION', { validUntil: dateAfter(today, 1), ...payload });
  const post = (id: string, path: string, body?: unknown) =>
    ask('POST', `/workbench/documents/${id}/${path}`, body);
  const convert = (id: string, type: DocumentType, more: object = {}) =>
    post(id, 'convert', { type, ...more });
  return { ...customer, ask, quotation, post, convert };
}

test('a sale goes from quotation to invoice, packing list and contract, and leaves each as it was', async () => {
  // 1,010 pieces fill 20 cartons and begin another one.
  const unpacked = { cartons: 0, totalCbm: 0 };
  const soldByCarton = buildDocumentLine({ ...unpacked, quantity: 2, unit: '箱' });
  const lines = [buildDocumentLine({ ...unpacked, quantity: 1010 }), soldByCarton];
  const { owner, documents, quotation, convert } = await buildQuotation({ lines, shipment: '' });
  await documents.saveSettings(owner, {
    ...(await documents.settings(owner)),
    validityDays: 30,
    shipment: 'By sea from Ningbo',
    destination: 'Lima',
  });
  const { body: invoice, status } = await convert(quotation.id, 'PI');
  expect([status, invoice]).toMatchObject([
    201,
    { revision: 1, parentId: quotation.id, quoteId: quotation.id },
  ]);
  expect(invoice.payload).toMatchObject({
    issueDate: today,
    validUntil: dateAfter(today, 30),
    total: 1265,
    shipment: 'By sea from Ningbo',
    destination: 'Callao',
  });
  const packing = (await convert(invoice.id, 'PL')).body;
  expect(packing.payload).toMatchObject({
    totalCartons: 23,
    totalCbm: 1.656,
    lines: [{ grossWeight: 252 }, { cartonQty: 1, cartons: 2 }],
  });
  const contract = (await convert(invoice.id, 'CONTRACT')).body;
  expect([packing, contract]).toMatchObject([{ quoteId: quotation.id }, { quoteId: quotation.id }]);
  expect(await documents.get(owner, quotation.id)).toEqual(quotation);
  expect(await convert(quotation.id, 'CONTRACT')).toMatchObject({ body: { code: 'DOCUMENT_CONVERSION' } });
});

test('a conversion whose answer was lost is asked for again and stays one', async () => {
  const { owner, documents, quotation, convert } = await buildQuotation();
  const requestId = randomUUID();
  const both = await Promise.all([1, 2].map(() => convert(quotation.id, 'PI', { requestId })));
  const again = await convert(quotation.id, 'PI', { requestId });
  expect(again.status).toBe(200);
  expect(new Set([...both, again].map(({ body }) => body.id)).size).toBe(1);
  expect(await documents.list(owner, { type: 'PI' })).toHaveLength(1);
  const other = await convert(quotation.id, 'PI', { requestId, payload: quotation.payload });
  expect(other.body).toMatchObject({ code: 'CONVERSION_REQUEST_CONFLICT' });
});

test('an expired quotation leads on only once it is renewed, and a void one only as a copy', async () => {
  const lines = [buildDocumentLine({ cartonQty: 0 })];
  const { quotation, post, convert } = await buildQuotation({ lines, validUntil: dateAfter(today, -1) });
  expect((await convert(quotation.id, 'PI')).body).toMatchObject({ code: 'DOCUMENT_EXPIRED' });
  expect((await post(quotation.id, 'renew', { validUntil: today })).status).toBe(400);
  const { body: renewed } = await post(quotation.id, 'renew');
  expect(renewed).toMatchObject({ number: `${quotation.number}_R2`, payload: { issueDate: today } });
  expect((await convert(renewed.id, 'PI')).status).toBe(201);
  expect((await post(renewed.id, 'convert-preview', { type: 'PL' })).status).toBe(200);
  expect((await convert(renewed.id, 'PL')).body).toMatchObject({ code: 'PACKING_REQUIRED' });

  expect((await post(renewed.id, 'void')).body).toMatchObject({ status: 'void' });
  const refused = await Promise.all([
    convert(renewed.id, 'PI'),
    post(renewed.id, 'renew'),
    post(renewed.id, 'revise', { payload: renewed.payload }),
  ]);
  expect(refused.map(({ body }) => body.code)).toEqual(['DOCUMENT_VOID', 'DOCUMENT_VOID', 'DOCUMENT_VOID']);
  expect((await post(renewed.id, 'copy')).body).toMatchObject({ status: 'draft', revision: 3 });
});

test('a line can be made of a product without learning its costs, and a wrong filter is refused', async () => {
  const { owner, ask } = await buildQuotation();
  const product = { ...emptyProduct, model: 'A-1', name: '水泵', exwPrice: 3.5 };
  await workbench.createProduct(owner, product);
  await workbench.createProduct(owner, { ...product, status: 'archived' });
  const { body } = await ask('GET', '/workbench/documents/products');
  expect(body.map((entry: object) => Object.keys(entry).sort())).toEqual([
    'cartonQty cartonWeight cbm default_origin id model name specifications unit'.split(' '),
  ]);
  const listed = (query: string) => ask('GET', `/workbench/documents?${query}`);
  expect((await listed('deleted=false&from=2026-07-01&to=2026-07-01')).body).toHaveLength(1);
  expect((await listed('status=draft')).status).toBe(400);
  expect((await ask('GET', '/workbench/documents/none')).status).toBe(400);
});
