import { expect, test } from 'vitest';
import type { ContainerType } from '../../../shared/pricing/ocean-input.ts';
import { landedQuoteRequestSchema } from '../../../shared/pricing/quote-request.ts';
import { priceFromMargin } from '../../../shared/pricing/tier-prices.ts';
import type { NegotiationInput } from '../../../shared/quotation/negotiation-input.ts';
import { businessPricingSchema } from '../../../shared/settings/workbench-settings.ts';
import { buildProduct } from '../../../test/builders/freight.ts';
import { negotiationPlans } from './negotiation-plans.ts';

const request = landedQuoteRequestSchema.parse({ qty: 100 });
const business = businessPricingSchema.parse({});
const tier = { marginPercent: 20, costPerUnit: 0, actualMargin: 20, belowFloor: false, warnings: [] };
const saved = {
  kind: 'sale' as const,
  currency: 'USD',
  request,
  costTiers: [],
  generatedAt: '',
  rows: [
    { ...tier, qty: 100, unitPrice: 19 },
    { ...tier, qty: 500, unitPrice: 19 },
  ],
};

/** A unit costs 8 and 1 for its packing; 600 are paid for the order's way by sea, and a truck takes `truckload`. */
async function plansFor(
  given: Partial<NegotiationInput>,
  { truckload = 1e9, orderFee = 600, unitCbm = 0, containerType = '40HQ' as ContainerType } = {},
) {
  const { plans } = await negotiationPlans({
    product: buildProduct({ packaging: '彩盒' }),
    business,
    input: { request, currentUnitPrice: 20, discountPercent: 10, ...given },
    saved,
    async calculate({ qty, concession = {} }) {
      const { exwUnitPrice = 8, packagingPerUnit = 1 } = concession;
      const isCarried = qty <= truckload;
      const costPerUnit = exwUnitPrice + packagingPerUnit + (isCarried ? orderFee / qty : 0);
      const floor = { marginPercent: 4, unitPrice: priceFromMargin(costPerUnit, 4) };
      const packaging = {
        key: 'packaging',
        label: '包装',
        perUnit: packagingPerUnit,
        source: 'input' as const,
      };
      const coverage = { inland: { included: isCarried }, ocean: { included: false } };
      return {
        costPerUnit,
        commissionRate: 0,
        costItems: [packaging],
        tiers: { floor },
        freight: { coverage },
        ocean: { status: 'manual' as const, amount: orderFee },
        resolvedCalculation: {
          ocean: { containerType },
          freight: { totalCbm: qty * unitCbm },
        },
      };
    },
  });
  return plans;
}

test.each([
  [{}, {}, { qty: 100, unitPrice: 18, savingPerUnit: 0 }],
  // 9 + 600 / qty has to be at most 90 % of 12.
  [{ discountPercent: 40 }, {}, { qty: 334, unitPrice: 12, marginPercent: 10.03 }],
  [{ discountPercent: 60 }, {}, { available: false }],
  // Without freight it would look cheap enough.
  [{ discountPercent: 40 }, { truckload: 200 }, { available: false }],
  // 334 pieces need a second container, and the 600 were typed for one.
  [{ discountPercent: 40 }, { unitCbm: 0.3 }, { available: false }],
  // A load that no request can hold seems to travel for next to nothing.
  [{ discountPercent: 40 }, { unitCbm: 4e6, containerType: 'LCL' as const }, { available: false }],
])('%o with %o asks for this quantity: %o', async (given, world, expected) => {
  expect((await plansFor(given, world))[0]).toMatchObject({ kind: 'volume', ...expected });
});

test('packaging and lead time count only when they are known to be cheaper', async () => {
  const [, packaging, leadTime] = await plansFor({
    packaging: { description: '白盒', perUnit: 0.5 },
    production: { leadTime: '45 天', invoicedUnitPrice: 8 },
  });
  expect(packaging).toMatchObject({
    available: true,
    savingPerUnit: 0.5,
    unitPrice: 18,
    calculation: { concession: { packagingPerUnit: 0.5 } },
    detail: expect.stringContaining(
      '包装由「彩盒」改为「白盒」，替代包装 0.5 CNY/件；核算成本每件下降 0.5000 USD',
    ),
  });
  expect(leadTime).toMatchObject({
    available: false,
    reason: '该供应商报价没有降低当前成本，请核实含税单价。',
  });
});

test.each([
  [3, 3],
  [8, 5],
])(
  'of a discount of %i %% a rebate of %i %% is promised, no more than the tier gives',
  async (discountPercent, rebatePercent) => {
    const plans = await plansFor({ discountPercent });
    expect(plans[3]).toMatchObject({
      available: true,
      unitPrice: 20,
      qty: 100,
      marginPercent: 25 - rebatePercent,
      belowFloor: false,
      calculation: { concession: { annualQty: 500, rebatePercent } },
    });
  },
);
