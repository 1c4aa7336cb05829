import { tmpdir } from 'node:os';
import { pino } from 'pino';
import { expect, test } from 'vitest';
import type { DocumentSettings } from '../../../shared/documents/document-defaults.ts';
import type { DeliveryPlace } from '../../../shared/pricing/delivery-places.ts';
import type { Incoterm } from '../../../shared/pricing/incoterm-fees.ts';
import { openQuotation } from '../../../test/builders/quotation.ts';
import { startSendQueue } from '../../../test/builders/send-queue.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { documentRepository } from '../../db/documents/document-repository.ts';
import { ProductImageStore } from '../products/product-image-store.ts';
import { sendDocument } from './document-sending.ts';

const database = await testDatabase();

/** An owner who mostly ships from Shanghai to Rotterdam, unless the ports are taken out of the defaults. */
async function openSale(usual: Partial<DocumentSettings> = {}) {
  const world = await openQuotation(database);
  const { ask, owner, repository, conversation } = world;
  await repository.updateAccountStatus(conversation.accountId, 'connected');
  const { body: defaults } = await ask('GET', '/workbench/documents/defaults');
  await ask('PUT', '/workbench/documents/defaults', {
    ...defaults,
    seller: { name: 'Acme Export', address: '1 Harbour Road, Ningbo', contact: 'sales@acme.example' },
    leadTime: '30 days',
    settlementInstructions: 'L/C at sight',
    loadingPort: 'Shanghai',
    destination: 'Rotterdam',
    ...usual,
  });
  const documents = documentRepository(database);
  const sending = await startSendQueue(database, { documents });
  const productImages = new ProductImageStore(tmpdir());
  const needs = {
    ...sending,
    documents,
    productImages,
    documentToday: () => '2026-07-16',
    logger: pino({ enabled: false }),
  };
  return { ...world, send: (id: string) => sendDocument(needs, owner, id) };
}

const way = { originPort: 'Ningbo', destinationPort: 'Callao', useManual: true, manualAmount: 100 };
const atSea = { ocean: way, insuranceRatePercent: 1 };
const door = 'Av. Grau 1, Lima';
const toDoor = {
  ocean: { ...way, deliveryDestination: door },
  insuranceRatePercent: 1,
  destinationPerOrder: 0,
  lastMilePerOrder: 0,
  dutyRatePercent: 0,
};

test.each<[Incoterm, DeliveryPlace, string, object, string]>([
  ['EXW', 'factory', 'Wenzhou Road 8, Yongkang', {}, ''],
  ['FCA', 'domestic', 'Warehouse 3, Yiwu', {}, ''],
  ['FCA', 'originPort', 'Ningbo', {}, 'Ningbo'],
  ['FAS', 'originPort', 'Ningbo', {}, 'Ningbo'],
  ['FOB', 'originPort', 'Ningbo', {}, 'Ningbo'],
  ['CFR', 'destinationPort', 'Callao', atSea, 'Ningbo'],
  ['CIF', 'destinationPort', 'Callao', atSea, 'Ningbo'],
  ['CPT', 'destinationPort', 'Callao', atSea, 'Ningbo'],
  ['CIP', 'destinationPort', 'Callao', atSea, 'Ningbo'],
  ['DAP', 'door', door, toDoor, 'Ningbo'],
  ['DPU', 'door', door, toDoor, 'Ningbo'],
  ['DDP', 'door', door, toDoor, 'Ningbo'],
])(
  '%s, delivered to %s %s: every document names the places of its price',
  async (incoterm, deliveryPlace, destination, given, loadingPort) => {
    for (const usual of [{}, { loadingPort: '', destination: '' }]) {
      const { ask, addProduct, confirmedLine, create, send } = await openSale(usual);
      const freight = { destination };
      const line = await confirmedLine(await addProduct('P-1'), {
        incoterm,
        deliveryPlace,
        freight,
        ...given,
      });
      const quotation = await create([line], { destination });
      expect(quotation.body.payload).toMatchObject({ lines: [{ incoterm }], loadingPort, destination });

      const path = `/workbench/documents/${quotation.body.id}/convert`;
      const invoice = await ask('POST', path, { type: 'PI' });
      expect(invoice.body.payload).toMatchObject({ loadingPort, destination });
      expect(await send(invoice.body.id)).toMatchObject({ type: 'PI', status: 'sent' });
    }
  },
);

test('goods that are fetched at an unknown factory are not said to stand where others usually go', async () => {
  const { ask, addProduct, confirmedLine, create, send } = await openSale();
  const quotation = await create([await confirmedLine(await addProduct('P-1'), { incoterm: 'EXW' })]);
  const invoice = await ask('POST', `/workbench/documents/${quotation.body.id}/convert`, { type: 'PI' });
  expect([quotation, invoice].map(({ body }) => body.payload.destination)).toEqual(['', '']);
  await expect(send(invoice.body.id)).rejects.toMatchObject({ code: 'DOCUMENT_INFO_REQUIRED' });
});
