import { expect, test } from 'vitest';
import { missingCostsOf } from '../../../../shared/pricing/missing-costs.ts';
import {
  emptyPricingWorkbenchState,
  pricingWorkbenchStateSchema,
} from '../../../../shared/quotation/pricing-state.ts';
import { emptyOcean } from '../../../../shared/quotation/typed-values.ts';
import { reportedState, requestOf, routeField, type TypedPricing } from './pricing-state.ts';

const state: TypedPricing = {
  ...emptyPricingWorkbenchState('宁波'),
  customMargin: '12',
  overrides: { inlandPerOrder: '500', customsPerOrder: '0', portChargesPerOrder: '' },
  destinationPerOrder: '80',
};
const line = {
  qty: 100,
  currency: 'USD',
  deliveryPlace: 'originPort',
  deliveryAddress: '宁波',
  incoterm: 'CIF',
  totals: { totalCbm: 2, totalKg: undefined },
  allowsCustomMargin: true,
} as const;

test('a request leaves out what nobody filled in, keeps a 0, and names the field that is wrong', () => {
  const { request } = requestOf(state, line);
  expect(request).toMatchObject({
    incoterm: 'FOB',
    customMargin: 12,
    inlandPerOrder: 500,
    customsPerOrder: 0,
  });
  expect(request?.freight).toEqual({ origin: '', destination: '宁波', mode: 'ltl', totalCbm: 2 });
  // Nothing of the sea leg on this side of it.
  for (const field of ['portChargesPerOrder', 'destinationPerOrder', 'ocean']) {
    expect(request).not.toHaveProperty(field);
  }
  expect(requestOf(state, { ...line, allowsCustomMargin: false }).request).not.toHaveProperty('customMargin');
  expect(requestOf(state, { ...line, deliveryPlace: 'door' }).request).toMatchObject({
    incoterm: 'DDP',
    destinationPerOrder: 80,
    ocean: { containerType: '40HQ' },
  });
  expect(requestOf({ ...state, capitalDays: null }, line).fault).toBe('资金占用天数：请填写数字，没有则填 0');
  expect(requestOf(state, { ...line, qty: 0 }).fault).toMatch(/^数量：/);
});

test('a draft can keep what is only half typed', () => {
  const typed = { ...state, capitalDays: null, concession: undefined, priceLevel: undefined };
  const typedFor = { inlandPerOrder: { qty: '100', costs: 'CNY' } };
  const kept = reportedState(typed, 'CIF', undefined, { typedFor, costCurrency: 'CNY' });
  expect(pricingWorkbenchStateSchema.parse(kept)).toEqual(kept);
});

test('a way that nobody pays for yet is missing in the price, and leads to the field that settles it', () => {
  const leg = { required: true, included: true, source: 'template', validity: 'unknown' } as const;
  const open = { ...leg, included: false };
  const missing = (inland: typeof open, ocean: typeof open) =>
    missingCostsOf({ missingCosts: [], freight: { coverage: { inland, ocean } } }).map(({ key }) => key);
  expect(missing(leg, leg)).toEqual([]);
  expect(missing(open, open)).toEqual(['inland', 'freightCost']);

  const fields = [emptyOcean, { ...emptyOcean, originPort: '宁波' }].flatMap((ocean) => [
    routeField({ ...state, ocean }, 'originPort'),
    routeField({ ...state, ocean }, 'destinationPort'),
    routeField({ ...state, ocean: { ...ocean, destinationPort: 'Hamburg' } }, 'door'),
  ]);
  expect(fields).toEqual(['发货地', '起运港', '起运港', '发货地', '目的港', '确认此航线']);
});
