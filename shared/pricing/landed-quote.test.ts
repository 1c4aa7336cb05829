import { expect, test } from 'vitest';
import { emptyProduct } from '../products/product.ts';
import { businessPricingSchema } from '../settings/workbench-settings.ts';
import { calculateLandedQuote, quoteAtPrice } from './landed-quote.ts';
import type { LandedQuoteInput } from './quote-request.ts';

// 113 with VAT is 100 after the rebate; for 100 pieces inland, customs, port and loading add 5, 2, 3 and 1.
const pump = {
  ...emptyProduct,
  exwPrice: 113,
  inlandFreight: 500,
  exportCustoms: 200,
  portCharges: 300,
  loadingCost: 100,
  bankFee: 50,
  feeBasis: {
    inlandFreight: 'perOrder',
    exportCustoms: 'perOrder',
    portCharges: 'perContainer',
    loadingCost: 'perOrder',
  } as const,
};
const quote = (input: Partial<LandedQuoteInput>, change = {}, rate = 1) =>
  calculateLandedQuote({ ...pump, ...change }, { currency: 'CNY', qty: 100, ...input }, rate);
const sea = { freightPerUnit: 10, insuranceRatePercent: 1 };
const items = ({ costItems }: ReturnType<typeof quote>) =>
  Object.fromEntries(costItems.map(({ key, perUnit }) => [key, perUnit]));

test.each<[string, Partial<LandedQuoteInput>, number, number]>([
  ['EXW: the goods and the bank', { incoterm: 'EXW' }, 100.5, 111.6667],
  ['FCA', { incoterm: 'FCA' }, 107.5, 119.4444],
  ['FAS', { incoterm: 'FAS' }, 110.5, 122.7778],
  ['FOB', { incoterm: 'FOB' }, 111.5, 123.8889],
  ['CFR', { incoterm: 'CFR', ...sea }, 121.5, 135],
  // Insured are (111 + 10) × 110 %.
  ['CIF', { incoterm: 'CIF', ...sea }, 122.831, 136.4789],
  ['CIP: no port, no loading', { incoterm: 'CIP', ...sea }, 118.787, 131.9856],
  // A tenth of 122.831 for the money that is tied up for a year.
  [
    'CIF, financed',
    { incoterm: 'CIF', ...sea, capitalDays: 365, capitalRatePercent: 10 },
    135.1141,
    150.1268,
  ],
  // A tenth of 122.331 for the customs: neither the bank nor what is paid after the arrival counts.
  [
    'DDP with duty',
    { incoterm: 'DDP', ...sea, destinationPerOrder: 400, lastMilePerOrder: 200, dutyRatePercent: 10 },
    141.0641,
    156.7379,
  ],
  // Insured at what the goods cost, without the tenth, and no bank.
  ['an address in the country', { deliveryPlace: 'domestic', insuranceRatePercent: 1 }, 106, 117.7778],
])('%s', (_, input, cost, price) => {
  expect(quote(input)).toMatchObject({ costPerUnit: cost, unitPrice: price });
});

test('the place of delivery decides the term', () => {
  const termAt = (deliveryPlace: LandedQuoteInput['deliveryPlace'], incoterm: LandedQuoteInput['incoterm']) =>
    quote({ ...(deliveryPlace && { deliveryPlace }), incoterm }).incoterm;
  expect([
    termAt('factory', 'FOB'),
    termAt('originPort', 'CIF'),
    termAt('originPort', 'FAS'),
    termAt('destinationPort', 'DDP'),
    termAt('door', 'DAP'),
  ]).toEqual(['EXW', 'FOB', 'FAS', 'CIF', 'DAP']);
});

test('another currency, and a total in yen', () => {
  const dollars = quote({ incoterm: 'FOB', currency: 'USD' }, { bankFee: 0 }, 0.14);
  expect(dollars).toMatchObject({
    costPerUnit: 15.54,
    unitPrice: 17.2667,
    totalPrice: 1726.67,
    rebateAmount: 1.82,
  });
  expect(dollars.tiers).toMatchObject({ floor: { unitPrice: 16.1875 }, list: { unitPrice: 18.9512 } });
  expect(quote({ currency: 'JPY', qty: 3 }, {}, 20).totalPrice % 1).toBe(0);
});

test('commission and rebate are shares of the price, and the margin is what remains', () => {
  const result = quote(
    { concession: { rebatePercent: 3, annualQty: 1000 } },
    { commissionRate: 5, bankFee: 0 },
  );
  expect(result).toMatchObject({ commissionRate: 8, costPerUnit: 111, unitPrice: 135.3659 });
  expect(result.warnings.slice(-2)).toEqual([
    '佣金 5% 已纳入报价；毛利为扣佣后口径',
    '本票已预留累计返点 3%；毛利及底线检查均已扣除返点',
  ]);
});

test('a conceded price goes before a tier, and a tier before the usual price', () => {
  const qtyTiers = [{ minQty: 50, maxQty: null, basePrice: 100 }];
  const exwOf = (input: Partial<LandedQuoteInput>, change = {}) => items(quote(input, change)).exw;
  expect([
    exwOf({ concession: { exwUnitPrice: 90 } }, { qtyTiers }),
    exwOf({}, { qtyTiers }),
    exwOf({}),
  ]).toEqual([90, 100, 113]);
  expect(() => quote({}, { exwPrice: null })).toThrow('请填写含税成本，或补全当前数量对应的阶梯价');
});

test('a charge of 0 shows only where somebody typed it', () => {
  expect(items(quote({ incoterm: 'DAP' }))).not.toHaveProperty('destinationCharges');
  expect(items(quote({ incoterm: 'DDP', destinationPerOrder: 0, dutyRatePercent: 0 }))).toMatchObject({
    destinationCharges: 0,
    duty: 0,
  });
});

test('what cannot be a price is refused', () => {
  const closed = businessPricingSchema.parse({ marginTiers: { allowCustom: false } });
  expect(() => calculateLandedQuote(pump, { qty: 1, customMargin: 10 }, 1, closed)).toThrow(
    '业务资料中已关闭自定义毛利',
  );
  expect(() => quote({}, {}, 0)).toThrow('汇率不可用，请手动设置后重试');
  expect(() => quote({ qty: 1e9 }, { exwPrice: 1e12 })).toThrow('报价金额过大，请检查输入');
  expect(quote({ customMargin: 20 }, { bankFee: 0 }).customTier).toMatchObject({
    label: '自定义',
    unitPrice: 138.75,
  });
});

test('what the customer gets holds no cost, whatever the quote carries', () => {
  const owners = quote({});
  const shown = quoteAtPrice(owners, 150, 100);
  expect(Object.keys(shown).toSorted()).toEqual([
    'breakdown',
    'currency',
    'incoterm',
    'nextTier',
    'riskNote',
    'totalPrice',
    'unitPrice',
  ]);
  expect(shown).toMatchObject({ unitPrice: 150, totalPrice: 15_000 });
});
