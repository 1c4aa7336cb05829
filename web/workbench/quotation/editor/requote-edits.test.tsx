import { expect, test } from 'vitest';
import type { DocumentLine, DocumentPayload } from '../../../../shared/documents/document-payload.ts';
import { emptyPricingWorkbenchState } from '../../../../shared/quotation/pricing-state.ts';
import type { QuotationDraftInput } from '../../../../shared/quotation/quotation-draft.ts';
import { applyRequoteEdits } from './requote-edits.ts';

const pricing = {
  ...emptyPricingWorkbenchState('Hamburg'),
  freight: { origin: '', destination: 'Hamburg', mode: 'ltl' as const, distanceKm: 200 },
  incoterm: 'CIF' as const,
  overrides: { inlandPerOrder: '500', customsPerOrder: '80' },
  ocean: {
    originPort: 'Ningbo',
    destinationPort: 'Hamburg',
    containerType: 'LCL' as const,
    containerCount: 1,
    currency: 'USD' as const,
    useManual: true,
    manualAmount: 300,
  },
};
const reopened: QuotationDraftInput = {
  title: 'QT-1 · 重新报价',
  conversationId: 'c1',
  currency: 'USD',
  language: 'en',
  deliveryPlace: 'destinationPort',
  destination: 'Hamburg',
  documentTerms: { loadingPort: 'Ningbo', payment: 'cash', rebateSourceDocumentId: 'd1' },
  lines: ['p1', 'p2'].map((productId) => ({ productId, qty: 100, pricing })),
};

function edited(changes: Partial<DocumentPayload>, line: Partial<DocumentLine> = {}, from = reopened) {
  const lines = [{ productId: 'p1', quantity: 200, unitPrice: 4.2, incoterm: 'CIF', ...line }];
  const edits = { ...from, loadingPort: 'Ningbo', leadTime: '35 days', lines, ...changes };
  return applyRequoteEdits(from, edits as unknown as DocumentPayload);
}

test('what was changed in the document comes along, and fees of the same way stay', () => {
  const { documentTerms, lines } = edited({ destination: ' hamburg ' }).input;
  expect(documentTerms).toEqual({
    loadingPort: 'Ningbo',
    leadTime: '35 days',
    buyerSourceConversationId: 'c1',
    rebateSourceDocumentId: 'd1',
  });
  expect(lines[0]).toEqual({ productId: 'p1', qty: 200, pricing: { ...pricing, quotedPrice: '4.2' } });
  expect(lines[1]).toEqual(reopened.lines[1]);
});

test('another way takes none of the old freight along, on the lines that were edited', () => {
  const { input, notice } = edited(
    { loadingPort: 'Shenzhen', destination: 'Berlin' },
    { incoterm: 'DAP', model: 'A-1' },
  );
  const { deliveryPlace, lines } = input;
  expect(notice).toContain('A-1 按原路线填写的里程（200）、内陆运费（500）、海运费（300）');
  expect(deliveryPlace).toBe('door');
  expect(lines[0]?.pricing).toMatchObject({
    freight: { destination: 'Berlin' },
    overrides: { customsPerOrder: '80' },
    ocean: { originPort: 'Shenzhen', destinationPort: '', containerType: 'LCL' },
  });
  expect(lines[0]?.pricing.overrides).not.toHaveProperty('inlandPerOrder');
  expect(lines[0]?.pricing.freight).not.toHaveProperty('distanceKm');
  for (const field of ['manualAmount', 'useManual']) {
    expect(lines[0]?.pricing.ocean).not.toHaveProperty(field);
  }
  expect(lines[1]).toEqual(reopened.lines[1]);
});

test('the price of one quantity is none for another, unless it was typed with it', () => {
  const offered = {
    ...reopened,
    lines: reopened.lines.map((line) => ({ ...line, pricing: { ...pricing, quotedPrice: '4.2' } })),
  };
  const priceAt = (quantity: number, unitPrice: number, line: Partial<DocumentLine> = {}, isTold = true) =>
    edited({ showQuantityPrices: isTold }, { quantityPrices: [], ...line, quantity, unitPrice }, offered)
      .input.lines[0]?.pricing.quotedPrice;
  expect([priceAt(100, 4.2), priceAt(200, 4.2), priceAt(200, 4)]).toEqual(['4.2', '', '4']);

  // The customer takes a larger quantity at the price that the quotation tells for it. A smaller one costs more.
  const quantityPrices = [
    { minQty: 50, maxQty: 199, unitPrice: 4.5 },
    { minQty: 200, maxQty: 499, unitPrice: 4.1 },
    { minQty: 500, maxQty: null, unitPrice: 3.9 },
  ];
  const prices = [60, 150, 300, 500].map((qty) => priceAt(qty, 4.2, { quantityPrices }));
  expect(prices).toEqual(['', '4.2', '4.1', '3.9']);
  expect([
    priceAt(500, 4, { quantityPrices }),
    priceAt(500, 4.2, { quantityPrices, incoterm: 'CFR' }),
    priceAt(500, 4.2, { quantityPrices }, false),
  ]).toEqual(['4', '', '']);
});

const onBoard: QuotationDraftInput = {
  ...reopened,
  deliveryPlace: 'originPort',
  destination: 'Ningbo',
  lines: reopened.lines.map((line) => ({ ...line, pricing: { ...pricing, incoterm: 'FOB' } })),
};
test.each<[string, QuotationDraftInput, Partial<DocumentPayload>, DocumentLine['incoterm'], string]>([
  ['another port of loading', onBoard, { loadingPort: 'Shanghai' }, 'FOB', 'Shanghai'],
  ['where the buyer takes them', onBoard, { destination: 'Callao' }, 'FOB', 'Ningbo'],
  ['delivery on board instead of abroad', reopened, {}, 'FOB', 'Ningbo'],
  ['delivery abroad instead of on board', onBoard, {}, 'CIF', ''],
  ['delivery at a door instead of a port', reopened, {}, 'DAP', ''],
  ['sale at the factory instead', reopened, {}, 'EXW', ''],
])('goods are priced for the port where they are delivered: %s', (_, from, changes, incoterm, port) => {
  const { destination, lines } = edited(changes, { incoterm }, from).input;
  expect([destination, lines[0]?.pricing.incoterm]).toEqual([port, incoterm]);
});
