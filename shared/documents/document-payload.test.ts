import { expect, test } from 'vitest';
import { buildDocumentLine, buildDocumentPayload } from '../../test/builders/documents.ts';
import { documentPayloadSchema, normalizeDocument, safeDocumentPayload } from './document-payload.ts';

test('nothing but public fields gets through, and a payload that would lose some is refused where it is typed', () => {
  const withPrivate = {
    ...buildDocumentPayload({ lines: [] }),
    floorPrice: 0.91,
    seller: { name: 'Acme', address: '', contact: '', taxId: 'secret' },
    lines: [
      {
        ...buildDocumentLine(),
        exwPrice: 0.8,
        quantityPrices: [{ minQty: 500, maxQty: null, unitPrice: 1.2, savingPercent: 4 }],
      },
    ],
  };
  const safe = safeDocumentPayload(withPrivate);
  expect(JSON.stringify(safe)).not.toMatch(/floorPrice|exwPrice|savingPercent|secret/);
  expect(safe.lines[0]?.quantityPrices).toEqual([{ minQty: 500, maxQty: null, unitPrice: 1.2 }]);
  expect(safe).not.toHaveProperty('exchangeRate');
  expect(documentPayloadSchema.safeParse(withPrivate).success).toBe(false);
});

test('amounts and totals follow from the lines, in the cents that the currency has', () => {
  const lines = [
    buildDocumentLine({ quantity: 3, unitPrice: 33.5, cartons: 2, totalCbm: 0.12344 }),
    buildDocumentLine({ quantity: 1, unitPrice: 0.1, cartons: 1, totalCbm: 0.00002 }),
  ];
  const totals = (currency: 'JPY' | 'USD') => {
    const { lines: priced, ...payload } = normalizeDocument(buildDocumentPayload({ currency, lines }));
    return [...priced.map(({ subtotal }) => subtotal), payload.total, payload.totalCartons, payload.totalCbm];
  };
  expect(totals('JPY')).toEqual([101, 0, 101, 3, 0.1235]);
  expect(totals('USD')).toEqual([100.5, 0.1, 100.6, 3, 0.1235]);

  // The price is printed with four decimals, and the amount has to agree with it.
  const fine = [buildDocumentLine({ quantity: 100_000, unitPrice: 1.234567 })];
  const payload = normalizeDocument(buildDocumentPayload({ lines: fine }));
  expect(payload).toMatchObject({ total: 123_460, lines: [{ unitPrice: 1.2346, subtotal: 123_460 }] });
});

test.each([
  ['no line', { lines: [] }],
  ['a day that does not exist', { validUntil: '2026-02-30' }],
  ['a line without a quantity', { lines: [buildDocumentLine({ quantity: 0 })] }],
  ['a total that no field holds', { lines: [buildDocumentLine({ quantity: 1e9, unitPrice: 1e12 })] }],
])('refuses %s', (_name, wrong) => {
  expect(() => normalizeDocument(buildDocumentPayload(wrong))).toThrow();
});
