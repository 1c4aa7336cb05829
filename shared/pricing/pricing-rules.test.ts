import { expect, test } from 'vitest';
import { emptyProduct, type Product } from '../products/product.ts';
import { calculateQuote } from './basic-quote.ts';
import { exportRebate, landedCostPerUnit } from './landed-cost.ts';
import { priceBlockers } from './price-blockers.ts';
import { quoteDecision } from './price-decision.ts';
import { emptyShipmentFees, migrateShipmentFees } from './shipment-fees.ts';
import { counterOfferFromPrice, tierPrices } from './tier-prices.ts';

test('the rebate of a trading company and of a manufacturer', () => {
  const rebate = (mode: 'trade' | 'manufacture', rebateRate = 9) =>
    exportRebate({ invoicedUnitPrice: 226, rebateRate, mode });
  expect(rebate('trade')).toMatchObject({ rebateUnitAmount: 18, netUnitCost: 208, effectiveRate: 7.96 });
  expect(rebate('manufacture')).toMatchObject({ nonRefundableUnitAmount: 8, netUnitCost: 208 });
  expect(rebate('manufacture', 16)).toMatchObject({ nonRefundableUnitAmount: 0, netUnitCost: 200 });
  expect(() => rebate('trade', 100.01)).toThrow('退税率必须在 0–100% 之间');
});

test('a chain takes only whole quantities, and shows capital only when it costs something', () => {
  const chain = (qty: number, capitalDays = 0) =>
    landedCostPerUnit({ qty, exwInvoicedUnitPrice: 113, rebateRate: 13, inlandPerOrder: 10, capitalDays });
  for (const qty of [0, 1.5]) expect(() => chain(qty)).toThrow('数量必须是大于 0 的整数');
  expect(chain(3)).toMatchObject({ costPerUnit: 103.3333, fixedPerUnit: 3.3333, totalCost: 309.9999 });
  expect(chain(3).items).toHaveLength(8);
  expect(chain(3, 365).items.at(-1)).toMatchObject({ perUnit: 6.2, note: '6% 年化 × 365 天' });
});

test.each([
  [{ floor: 4, target: 10, list: 18 }, ['挂牌价到底线价的空间有 14 个百分点']],
  [
    { floor: 2, target: 4, list: 20 },
    ['挂牌价到底线价的空间有 18 个百分点', '底线毛利只有 2%', '目标价与底线价差距太小'],
  ],
  [{ floor: 10, target: 10, list: 10 }, ['目标价与底线价差距太小']],
  // Twelve and three points, though binary numbers make a little more and less of them.
  [{ floor: 4.1, target: 7.1, list: 16.1 }, []],
])('the ladder %j warns', (margins, warnings) => {
  const ladder = tierPrices(90, margins);
  expect(ladder.warnings).toEqual(warnings.map((start) => expect.stringContaining(start)));
  expect(ladder.tiers.floor.headroom).toBeNull();
});

test('what is left after a discount', () => {
  expect(counterOfferFromPrice({ currentUnitPrice: 100, costPerUnit: 90, discountPercent: 5 })).toEqual({
    offeredPrice: 95,
    marginPercent: 5.26,
    belowFloor: false,
    profitPerUnit: 5,
  });
});

const decided = {
  tiers: { target: { unitPrice: 100 }, floor: { unitPrice: 94 } },
  costPerUnit: 88,
  commissionRate: 5,
};
const now = new Date('2026-01-01');
const decide = (quotedPrice: number, given = {}) =>
  quoteDecision(
    decided,
    { priceConfirmed: true, suggestedPrice: 100, quotedPrice, belowFloorConfirmed: false, ...given },
    now,
  );

test('a price is decided against the calculation that the user saw, and too low only knowingly', () => {
  expect(decide(100)).toMatchObject({ changePercent: 0, marginPercent: 7, belowFloor: false });
  expect(decide(94, { belowFloorConfirmed: true })).toMatchObject({ belowFloorConfirmed: false });
  expect(decide(93.9999, { belowFloorConfirmed: true })).toMatchObject({
    belowFloor: true,
    belowFloorConfirmed: true,
  });
  expect(() => decide(93.9999)).toThrow('报价低于底线，请二次确认后保存');
  expect(() => decide(100, { suggestedPrice: 100.0001 })).toThrow('建议价已变化，请重新核算并确认此价格');
});

test('what stands in the way of a price, with the field that mends it', () => {
  const clear = { loading: false, hasQuote: true, missingCosts: [], exchangePending: false, price: '0' };
  expect(priceBlockers(clear)).toEqual([]);
  const missingCosts = [{ key: 'ocean', label: '海运费' }];
  const blocked = priceBlockers({
    ...clear,
    hasQuote: false,
    missingCosts,
    exchangePending: true,
    price: ' ',
  });
  expect(blocked.map(({ key, field }) => [key, field])).toEqual([
    ['calculation', undefined],
    ['ocean', '海运'],
    ['exchange', '手动汇率'],
    ['price', '本次报价单价'],
  ]);
});

test('a price from the own fees of a product', () => {
  const defaults = { profitMode: 'markup', profitRate: null, minProfitRate: 10 } as const;
  const product = {
    ...emptyProduct,
    exwPrice: 90,
    commissionRate: 10,
    qtyTiers: [
      { minQty: 1, maxQty: 99, basePrice: 90 },
      { minQty: 100, maxQty: null, basePrice: 81 },
    ],
  };
  const request = { incoterm: 'EXW', currency: 'CNY', qty: 80 } as const;
  expect(calculateQuote(product, { ...request, profitMode: 'none' }, 1, defaults)).toMatchObject({
    unitPrice: 100,
    nextTier: { qty: 20, savePerUnit: 10 },
    warning: '当前毛利率 0.0%，低于底线 10%',
  });
  expect(() => calculateQuote(product, request, 1, defaults)).toThrow('请填写产品利润率');
});

test("the newest product that has a fee gives the shipment's, in its own unit", () => {
  const product = (id: string, portCharges: number, day: number): Product => ({
    ...emptyProduct,
    id,
    model: id,
    portCharges,
    createdAt: '',
    updatedAt: `2026-01-0${day}`,
  });
  const template = migrateShipmentFees(
    [product('a', 5, 1), product('b', 7, 2), product('c', 6, 2), product('d', 0, 3)],
    now,
  );
  expect(template.fees.portCharges).toEqual({ amount: 6, currency: 'CNY', basis: 'perUnit' });
  expect(template.legacy.map(({ productId }) => productId)).toEqual(['c', 'b', 'a']);
  expect(migrateShipmentFees([], now).fees).toEqual(emptyShipmentFees());
});
