import { expect, test } from 'vitest';
import { emptyProduct, type Product } from '../../../shared/products/product.ts';
import type { QuotationDraft } from '../../../shared/quotation/quotation-draft.ts';
import { draftInput, draftLine } from '../../../test/builders/quotation-draft.ts';
import { openedDraft } from './opened-draft.ts';

const [before, saved, after] = ['2026-01-01', '2026-01-02', '2026-01-03'].map(
  (day) => `${day}T00:00:00.000Z`,
);

test.each([
  ['is in the currency that the product has still', before, 'CNY'],
  ['may be in another one once the product was changed', after, null],
])('an amount in a draft of an earlier version %s', async (_, updatedAt, costCurrency) => {
  const line = draftLine('p1');
  const typed = { ...line, pricing: { ...line.pricing, overrides: { customsPerOrder: '80' } } };
  const draft = { ...draftInput({ lines: [line, typed] }), updatedAt: saved } as QuotationDraft;
  const product = { ...emptyProduct, updatedAt } as Product;
  const { lines } = await openedDraft(draft, async () => product);
  expect(lines).toEqual([
    line,
    { ...typed, pricing: { ...typed.pricing, typedFor: { qty: 100, shipmentQty: null, costCurrency } } },
  ]);
});
