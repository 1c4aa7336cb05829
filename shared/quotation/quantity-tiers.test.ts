import { expect, test } from 'vitest';
import { calculateLandedQuote } from '../pricing/landed-quote.ts';
import {
  type LandedQuoteInput,
  type LandedQuoteRequest,
  landedQuoteRequestSchema,
} from '../pricing/quote-request.ts';
import { emptyProduct } from '../products/product.ts';
import { generateQuantityTiers, quantityBandsSchema, requestAtQuantity } from './quantity-tiers.ts';

const request = (input: LandedQuoteInput) => landedQuoteRequestSchema.parse(input);
const loose = { unit: 'pcs', cartonQty: 0, cbm: 0, cartonWeight: 0 };
const packed = { unit: 'pcs', cartonQty: 10, cbm: 0.05, cartonWeight: 0 };

test.each([
  // 10 cartons of 95 pieces take 0.5 of the 1.2 CBM. The rest belongs to other products.
  [
    'cartons beside other products',
    packed,
    { qty: 95, shipmentQty: 150, freight: { totalCbm: 1.2 } },
    200,
    255,
    1.7,
  ],
  ['cartons, without a volume so far', packed, { qty: 95, freight: {} }, 200, 200, 1],
  ['no cartons: in proportion', loose, { qty: 100, freight: { totalCbm: 2 } }, 200, 200, 4],
  [
    'no cartons beside other products: nobody knows',
    loose,
    { qty: 100, shipmentQty: 101, freight: { totalCbm: 2 } },
    200,
    201,
    2,
  ],
  ['more than a request may hold', { ...packed, cbm: 20 }, { qty: 1, freight: {} }, 1e9, 1e9, 1e9],
])('at another quantity, %s', (_, product, input, qty, shipmentQty, volume) => {
  const moved = requestAtQuantity(request(input), qty, product);
  expect(moved).toMatchObject({ qty, shipmentQty });
  expect(moved.freight?.totalCbm).toBeCloseTo(volume, 10);
  expect(moved.freight).not.toHaveProperty('totalKg');
  expect(landedQuoteRequestSchema.safeParse(moved).success).toBe(true);
});

test('a request without freight keeps none', () => {
  expect(requestAtQuantity(request({ qty: 1 }), 2, packed)).not.toHaveProperty('freight');
});

const bands = (...quantities: number[]) => quantities.map((qty) => ({ qty, marginPercent: 10 }));
test.each([[bands(1, 2)], [bands(1, 2, 2)], [bands(1, 2, 3, 4)]])(
  '%j are not three rising quantities',
  (given) => {
    expect(quantityBandsSchema.safeParse(given).error?.issues).toMatchObject([
      { message: '三档数量须从小到大且不重复' },
    ]);
  },
);

test('each quantity is priced on its own costs and margin, after commission', async () => {
  // A unit costs 100 after the rebate, and its share of 100 for the customs.
  const pump = { ...emptyProduct, exwPrice: 113, commissionRate: 5 };
  const calculate = async (asked: LandedQuoteRequest) => ({
    ...calculateLandedQuote(pump, { ...asked, customsPerOrder: 100 }),
    missingCosts: [],
    freight: {
      included: false,
      coverage: {
        inland: { required: asked.incoterm !== 'EXW', included: false },
        ocean: { required: false, included: false },
      },
    },
  });
  const given = [
    { qty: 100, marginPercent: 10 },
    { qty: 200, marginPercent: 4 },
    { qty: 1000, marginPercent: 3.9 },
  ];
  const rows = await generateQuantityTiers(pump, request({ qty: 100 }), given, calculate);
  expect(rows).toMatchObject([
    { qty: 100, costPerUnit: 101, unitPrice: 118.8235, actualMargin: 10, belowFloor: false },
    { qty: 200, costPerUnit: 100.5, unitPrice: 110.4396, actualMargin: 4, belowFloor: false },
    { qty: 1000, costPerUnit: 100.1, unitPrice: 109.8793, actualMargin: 3.9, belowFloor: true },
  ]);
  expect(rows[0]).toMatchObject({ lacksCosts: true, warnings: expect.arrayContaining(['当前阶梯不含运费']) });
  const [atFactory] = await generateQuantityTiers(
    pump,
    request({ qty: 100, incoterm: 'EXW' }),
    given,
    calculate,
  );
  expect(atFactory?.lacksCosts).toBe(false);
  expect(atFactory?.warnings).not.toContain('当前阶梯不含运费');
  const impossible = generateQuantityTiers(
    pump,
    request({ qty: 1 }),
    [{ qty: 1, marginPercent: 95 }],
    calculate,
  );
  await expect(impossible).rejects.toThrow('毛利率必须在 0–100% 之间（不含 100）');
});
