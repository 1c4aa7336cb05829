import { expect, test } from 'vitest';
import {
  chargeableWeight,
  describeChargeableWeight,
  packingForQuantity,
  shipmentPacking,
} from './packing.ts';

const product = { unit: 'pcs', cartonQty: 10, cbm: 0.1, cartonWeight: 12 };

test.each([
  [25, {}, { cartons: 3, partialCarton: true, totalCbm: 0.3, totalKg: 36 }],
  [30, { cbm: 0 }, { cartons: 3, partialCarton: false, totalCbm: undefined, totalKg: 36 }],
  [0, {}, { cartons: undefined, partialCarton: false, totalCbm: undefined, totalKg: undefined }],
  [1.5, {}, { cartons: undefined }],
  [25, { unit: '箱' }, { cartons: 25, cartonQty: 1, partialCarton: false, totalKg: 300 }],
  [25, { unit: 'Ctns' }, { cartons: 25 }],
  [25, { unit: '纸箱' }, { cartons: 25 }],
  [25, { unit: 'box' }, { cartons: 3 }],
  [25, { unit: '箱', cartonQty: 0 }, { cartons: undefined }],
  [25, { cartonQty: 0 }, { cartons: undefined, partialCarton: false, totalKg: undefined }],
])('%d pieces of a product with %j', (quantity, change, packing) => {
  expect(packingForQuantity({ ...product, ...change }, quantity)).toMatchObject(packing);
});

test('a shipment has a volume when each of its lines has', () => {
  const line = { product, quantity: 25 };
  expect(shipmentPacking([line, line])).toMatchObject({ totalCbm: 0.6, totalKg: 72 });
  for (const lines of [[], [line, { product: null, quantity: 1 }]]) {
    const { rows, totalCbm, totalKg } = shipmentPacking(lines);
    expect([rows.length, totalCbm, totalKg]).toEqual([lines.length, undefined, undefined]);
  }
});

test('carriers charge the volume when that weighs more', () => {
  const weigh = (change: Partial<Parameters<typeof chargeableWeight>[0]>) =>
    chargeableWeight({ pieces: 10, unitWeightKg: 5, unitVolumeCbm: 0.05, mode: 'air', ...change });
  expect(describeChargeableWeight(weigh({}))).toBe(
    '按体积计费：0.5 CBM × 167 kg/CBM = 83.5 kg，大于实重 50 kg',
  );
  expect(describeChargeableWeight(weigh({ mode: 'ocean-lcl', unitWeightKg: 60 }))).toBe(
    '按实重计费：600 kg，大于体积重 500 kg',
  );
  expect(weigh({ factorOverride: 100 })).toMatchObject({ basis: 'actual', chargeableKg: 50 });
  expect(() => weigh({ factorOverride: 0 })).toThrow('体积换算系数必须是正数');
  expect(() => weigh({ unitWeightKg: 0, unitVolumeCbm: 0 })).toThrow('单件重量与体积不能同时为 0');
});
