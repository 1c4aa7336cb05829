import { expect, test } from 'vitest';
import { emptyPricingWorkbenchState } from './pricing-state.ts';
import { emptyOcean, type PriceOccasion, type TypedValues, valuesFor, withTyped } from './typed-values.ts';

const onBoard: PriceOccasion = {
  qty: 100,
  goods: '100',
  deliveryPlace: 'originPort',
  deliveryAddress: 'Ningbo',
  costCurrency: 'CNY',
};
const toHamburg: PriceOccasion = {
  ...onBoard,
  deliveryPlace: 'destinationPort',
  deliveryAddress: 'Hamburg',
};
const fromNingbo: TypedValues = {
  ...emptyPricingWorkbenchState('Ningbo'),
  ocean: { ...emptyOcean, originPort: 'Ningbo' },
};
const typed = {
  freight: { ...fromNingbo.freight, distanceKm: 200 },
  overrides: { inlandPerOrder: '500', customsPerOrder: '80' },
  ocean: { ...emptyOcean, originPort: 'Ningbo', manualAmount: 800 },
  lastMilePerOrder: '150',
  concession: { exwUnitPrice: 4, leadTime: '40 days' },
};

test.each<[string, PriceOccasion, Partial<PriceOccasion>, object]>([
  [
    'goods for another port take the same way to the sea',
    toHamburg,
    { deliveryAddress: 'Rotterdam' },
    { way: ['海运费（800）'] },
  ],
  [
    'so do goods that are paid for beyond the port of loading',
    onBoard,
    toHamburg,
    { way: ['海运费（800）'] },
  ],
  [
    'a border is another way',
    onBoard,
    { deliveryPlace: 'domestic', deliveryAddress: 'Khorgos' },
    { way: ['里程（200）', '内陆运费（500）'] },
  ],
  ['who sells at the factory misses no freight', toHamburg, { deliveryPlace: 'factory' }, {}],
  [
    'a supplier names a price for a quantity',
    toHamburg,
    { qty: 90 },
    { quantity: ['内陆运费（500）', '海运费（800）', '供应商特价（4）'] },
  ],
])('%s', (_, then, changes, leftOut) => {
  const { values, typedFor } = withTyped(fromNingbo, {}, typed, then);
  const next = valuesFor(values, typedFor, { ...then, ...changes });
  expect(next.leftOut).toEqual(leftOut);
  // The customer would read the longer lead time beside the usual price.
  expect(next.values.concession).toEqual('qty' in changes && changes.qty === 90 ? {} : typed.concession);
});

test('a distance that was typed before its port belongs to that port', () => {
  const edits = [
    { freight: typed.freight },
    { ocean: { ...emptyOcean, originPort: 'Ning' } },
    { ocean: { ...emptyOcean, originPort: 'Ningbo' } },
    { lastMilePerOrder: '150' },
  ];
  let line = { values: { ...fromNingbo, ocean: emptyOcean } as TypedValues, typedFor: {} };
  for (const edit of edits) {
    line = withTyped(line.values, line.typedFor, edit, toHamburg);
    expect(valuesFor(line.values, line.typedFor, toHamburg).leftOut).toEqual({});
  }
  line = withTyped(
    line.values,
    line.typedFor,
    { ocean: { ...emptyOcean, originPort: 'Shenzhen' } },
    toHamburg,
  );
  expect(valuesFor(line.values, line.typedFor, toHamburg).leftOut).toEqual({ way: ['里程（200）'] });
});

test('who compares terms finds on the way back what was typed for each', () => {
  const values: TypedValues = emptyPricingWorkbenchState('Hamburg');
  const byShip = { ...emptyOcean, originPort: 'Ningbo', destinationPort: 'Hamburg', manualAmount: 800 };
  const line = withTyped(values, {}, { ocean: byShip }, toHamburg);
  const countingFor = (occasion: PriceOccasion) =>
    valuesFor(line.values, line.typedFor, occasion).values.ocean;
  expect(countingFor(onBoard)).not.toHaveProperty('manualAmount');
  expect(countingFor({ ...toHamburg, deliveryPlace: 'door' })).toMatchObject({ destinationPort: '' });
  expect(countingFor(toHamburg)).toEqual(byShip);
});
