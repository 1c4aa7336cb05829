import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { landedQuoteRequestSchema } from '../../../shared/pricing/quote-request.ts';
import { emptyProduct } from '../../../shared/products/product.ts';
import { buildDocumentLine, buildDocumentPayload } from '../../../test/builders/documents.ts';
import { generatedRebates, rebateBlock } from './generated-rebates.ts';
import { quotationReopen } from './quotation-reopen.ts';

const concession = {
  annualQty: 5000,
  rebatePercent: 2,
  customerRebate: {
    confirmed: true as const,
    period: '2026',
    basis: 'Paid orders',
    settlement: 'Credit note',
  },
};
const productId = randomUUID();
const line = buildDocumentLine({ productId, model: 'A-1', unit: 'pcs', quantity: 100, unitPrice: 12.5 });
const block = rebateBlock(line, concession);
const entered = landedQuoteRequestSchema.parse({ qty: 100, customsPerOrder: 150 });
const decision = { productId, inputCalculation: entered };
const promise = { productId, inputCalculation: { ...entered, concession } };

const buildDocument = (payload: Parameters<typeof buildDocumentPayload>[0]) => ({
  id: '00000000-0000-4000-8000-000000000001',
  number: 'Q-1',
  conversationId: randomUUID(),
  payload: buildDocumentPayload(payload),
});

test('a promised rebate is taken out whole, or its owner has to look at it', () => {
  const source = (shippingTerms: string) => buildDocument({ lines: [line], shippingTerms });
  const terms = ['By sea', block, 'No returns', block].join('\n');
  const recorded = { generatedRebateTerms: [block], pricingDecisions: [promise] };
  const { input: draft, notice } = quotationReopen(source(terms), recorded, 15, '2026-01-20');
  expect(draft.documentTerms).toMatchObject({
    shippingTerms: 'By sea\nNo returns',
    rebateSourceDocumentId: source(terms).id,
  });
  expect(draft.lines[0]?.pricing.concession).toEqual({ annualQty: 5000, rebatePercent: 2 });
  expect(notice).toMatch(/历史原单不变。$/);
  // An older document has to work out what it promised.
  expect(generatedRebates(source(terms), { pricingDecisions: [promise] })).toEqual([block]);

  const refused = { code: 'REBATE_REVIEW_REQUIRED' };
  const edited = terms.replaceAll('Period: 2026', 'Period: 2027');
  expect(() => generatedRebates(source(edited), recorded)).toThrow(expect.objectContaining(refused));
  const another = `${terms}\nA-1 — Rebate: 3%`;
  expect(() => generatedRebates(source(another), recorded)).toThrow('原单存在多套返点文字');
});

test('amounts come back for the whole shipment, and only to the product that they were entered for', () => {
  const reopened = (stored: object, given: object = {}) =>
    quotationReopen(
      buildDocument({ lines: [line], ...given }),
      { pricingDecisions: [stored] },
      10,
      '2026-01-20',
    );
  const shares = landedQuoteRequestSchema.parse({ qty: 100, shipmentQty: 300, customsPerOrder: 50 });
  for (const stored of [decision, { productId, calculation: shares }]) {
    const [{ pricing } = { pricing: undefined }] = reopened(stored).input.lines;
    expect(pricing).toMatchObject({ overrides: { customsPerOrder: '150' }, quotedPrice: '12.5' });
  }
  const fromTemplate = { key: 'customs', label: '', perUnit: 0.5, source: 'template' };
  const older = reopened({ productId, calculation: shares, costItems: [fromTemplate] });
  expect(older.input.lines[0]?.pricing.overrides).toEqual({});
  const replaced = reopened({ ...decision, productId: randomUUID() });
  expect(replaced.input.lines[0]?.pricing.overrides).toEqual({});
  expect(replaced.notice).toContain('请补齐费用并确认价格');

  const expired = reopened(decision, { validUntil: '2026-01-19' }).input.documentTerms;
  const current = reopened(decision, { validUntil: '2026-01-20' }).input.documentTerms;
  expect([expired?.validUntil, current?.validUntil]).toEqual(['2026-01-30', '2026-01-20']);
  expect(() => reopened(decision, { lines: [line, line] })).toThrow('核算参数不完整');
  expect(() => reopened(decision, { lines: [{ ...line, productId: null }] })).toThrow(
    '这份旧单据没有关联产品',
  );
});

test('goods that were to go by sea, and are delivered on board by now, are priced to the port of loading', () => {
  const ocean = { originPort: 'Ningbo', destinationPort: 'Callao' };
  const request = {
    qty: 100,
    incoterm: 'FOB',
    deliveryPlace: 'originPort',
    freight: { destination: 'Callao' },
  };
  const inputCalculation = landedQuoteRequestSchema.parse({ ...request, ocean });
  const source = buildDocument({ lines: [line], loadingPort: 'Ningbo', destination: 'Callao' });
  const { input } = quotationReopen(
    source,
    { pricingDecisions: [{ productId, inputCalculation }] },
    15,
    '2026-01-20',
  );
  expect(input).toMatchObject({
    deliveryPlace: 'originPort',
    destination: 'Ningbo',
    lines: [{ pricing: { freight: { destination: 'Ningbo' } } }],
  });
});

const packed = { ...emptyProduct, unit: '箱', cartonQty: 10, cbm: 0.05, cartonWeight: 12 };
test.each([
  ['said so', { freightTotalsMode: 'automatic' }, {}, undefined],
  ['came of an earlier version', {}, {}, undefined],
  ['was typed', {}, { totalCbm: 3 }, 3],
])('the volume of a reopened quotation %s', (_, given, typed, totalCbm) => {
  const freight = { destination: 'Ningbo', totalCbm: 0.5, totalKg: 120, ...typed };
  const concession = { ...promise.inputCalculation.concession, exwUnitPrice: 4, leadTime: '40 days' };
  const inputCalculation = landedQuoteRequestSchema.parse({ ...entered, ...given, freight, concession });
  const stored = { productId, inputCalculation, productSnapshot: { ...packed, costCurrency: 'EUR' } };
  const source = buildDocument({ lines: [line], destination: 'Ningbo' });
  const details = { pricingDecisions: [stored], generatedRebateTerms: [] };
  const { input, notice } = quotationReopen(source, details, 15, '2026-01-20');
  const pricing = input.lines[0]?.pricing;
  expect(pricing?.freight.totalCbm).toBe(totalCbm);
  expect(pricing?.freightTotalsMode).toBe(totalCbm ? 'manual' : 'automatic');
  // What a supplier asked for one order is no cost of the next, and amounts are in the currency of their time.
  expect(pricing?.concession).toEqual({ annualQty: 5000, rebatePercent: 2 });
  expect(notice).toContain('未带入：A-1 当时的供应商特价 4。');
  expect(pricing?.typedFor).toEqual({ qty: 100, shipmentQty: 100, costCurrency: 'EUR' });
});
