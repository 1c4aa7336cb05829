import { expect, test } from 'vitest';
import { landedQuoteRequestSchema } from '../pricing/quote-request.ts';
import type { QuantityPricingContext } from '../quotation/quantity-tiers.ts';
import { paymentForLanguage, paymentTermSelection } from './payment-terms.ts';
import { formatAmount, formatUnitPrice, unitPriceNumberFormat } from './price-format.ts';
import { customerQuantityTiers, quantityPriceExplanation, quotedQuantityPrices } from './quantity-prices.ts';

test('a usual payment term follows the language of the document, other words stay', () => {
  const usual = '30% T/T deposit, 70% before shipment';
  expect(paymentForLanguage(usual, 'zh')).toBe('30% 定金，余款发货前付清');
  expect(paymentForLanguage('30% 定金，余款发货前付清', 'es')).toBe(usual);
  expect(paymentForLanguage(`${usual}.`, 'zh')).toBe(`${usual}.`);
  expect(['', usual, `${usual}.`].map(paymentTermSelection)).toEqual(['', 'tt-30-70', 'custom']);
});

test('amounts have the decimals of their currency, unit prices those that they need', () => {
  expect([formatAmount(1345.5, 'USD'), formatAmount(0.5, 'JPY'), formatAmount(1.005, 'USD')]).toEqual([
    '1,345.50',
    '1',
    '1.00',
  ]);
  expect([12, 1.2, 0.00004, 1234.56789].map((price) => formatUnitPrice(price))).toEqual([
    '12',
    '1.20',
    '0',
    '1,234.5679',
  ]);
  expect([2, 2.00001, 2.5].map(unitPriceNumberFormat)).toEqual(['#,##0', '#,##0', '#,##0.00##']);
});

const request = landedQuoteRequestSchema.parse({
  qty: 800,
  incoterm: 'FOB',
  freight: { distanceKm: 120, truckModel: '4.2m' },
});
const row = (qty: number, unitPrice: number, given = {}) => ({
  qty,
  unitPrice,
  marginPercent: 20,
  costPerUnit: 1,
  actualMargin: 20,
  belowFloor: false,
  warnings: ['挂牌价到底线价的空间有 14 个百分点，客户可能一次砍到底'],
  ...given,
});
const saved: QuantityPricingContext = {
  kind: 'sale',
  currency: 'USD',
  request,
  rows: [row(500, 1.3), row(1000, 1.2)],
  costTiers: [],
  generatedAt: '2026-01-01T00:00:00.000Z',
};
const product = {
  qtyTiers: [
    { minQty: 1000, maxQty: null, basePrice: 1.2 },
    { minQty: 500, maxQty: 999, basePrice: 1.3 },
  ],
};

test.each<[string, Partial<QuantityPricingContext>, object, number]>([
  ['the same shipment at another quantity', {}, { qty: 900, capitalDays: 0 }, 2],
  ['cost tiers', { kind: 'cost' as 'sale' }, {}, 0],
  ['another currency', {}, { currency: 'EUR' }, 0],
  ['another term', {}, { incoterm: 'CIF' }, 0],
  ['another place', {}, { deliveryPlace: 'domestic' }, 0],
  ['another truck', {}, { freight: { distanceKm: 120, truckModel: '9.6m' } }, 0],
  ['money tied up for longer', {}, { capitalDays: 30 }, 0],
  ['a tier that was edited by hand', { rows: [row(500, 1.3), row(1000, 1.1)] }, {}, 0],
  ['a tier below the floor', { rows: [row(500, 1.3), row(1000, 1.2, { belowFloor: true })] }, {}, 0],
  [
    'a tier whose freight nobody knew yet',
    { rows: [row(500, 1.3), row(1000, 1.2, { lacksCosts: true })] },
    {},
    0,
  ],
  // As earlier versions kept it.
  ...[
    '出口报关费待询价；当前为内部估算，生成客户单据前请填写实际费用，明确免费可填 0',
    '内陆运费未配置或未获取，当前报价不含内陆运费',
    '当前阶梯不含运费',
  ].map((warning): [string, Partial<QuantityPricingContext>, object, number] => [
    warning,
    { rows: [row(500, 1.3), row(1000, 1.2, { warnings: [warning] })] },
    {},
    0,
  ]),
])('customers read the saved tiers only as they were worked out: %s', (_, changed, asked, count) => {
  const line = landedQuoteRequestSchema.parse({ ...request, ...asked });
  expect(customerQuantityTiers(product, { ...saved, ...changed }, line)).toHaveLength(count);
});

test('the ordered quantity stands at the quoted price, larger ones only if they are cheaper', () => {
  const tiers = customerQuantityTiers(product, saved, request);
  expect(quotedQuantityPrices(tiers, 800, 1.25)).toEqual({
    reference: { minQty: 500, maxQty: 999, unitPrice: 1.3 },
    explainDifference: true,
    rows: [
      { minQty: 500, maxQty: 999, unitPrice: 1.25, savingPercent: null, thisOrder: true },
      { minQty: 1000, maxQty: null, unitPrice: 1.2, savingPercent: 4, thisOrder: false },
    ],
  });
  expect(quotedQuantityPrices(tiers, 300, 1.25)).toMatchObject({
    explainDifference: false,
    rows: [{ minQty: 1000 }],
  });
  expect(quotedQuantityPrices(tiers, 800, 1.1).rows).toHaveLength(1);
  expect(quotedQuantityPrices(tiers, 800, 0).rows).toEqual([]);
  expect(quantityPriceExplanation(1000, 'pcs', 1.25, 'USD', 'zh')).toBe(
    '本单 1,000 件单价 USD 1.25，下方为其他数量档。',
  );
});
