import { expect, test } from 'vitest';
import {
  checkFreightDraft,
  emptyFreightDraft,
  type FreightConfig,
  freightConfigSchema,
  validateFreightConfig,
} from './freight-config.ts';
import {
  applyBias,
  biasFromActual,
  freightRange,
  ltlFreight,
  pickLtlTier,
  truckFreight,
} from './freight-rates.ts';
import {
  freightRateValidity,
  freightStatementLines,
  freightToday,
  quoteFreightStatement,
} from './freight-validity.ts';

const today = '2026-07-01';
const truck = { model: '4.2m', baseFee: 600, ratePerKm: 4.5, capacityCbm: 18, capacityKg: 2500 };
const band = (maxKm: number | null, ratePerCbm: number) => ({
  maxKm,
  ratePerCbm,
  ratePerKg: 0.5,
  minCharge: 200,
});
const config: FreightConfig = {
  trucks: [truck],
  ltl: [band(300, 100), band(800, 120), band(null, 140)],
  updatedAt: '2026-01-02',
};
const { ltl } = config;

test('a band of distance ends with its last kilometre', () => {
  const bandOf = (km: number) => pickLtlTier(ltl.toReversed(), km)?.ratePerCbm;
  expect([300, 300.1, 800, 800.01, 0, Number.NaN].map(bandOf)).toEqual([
    100,
    120,
    120,
    140,
    undefined,
    undefined,
  ]);
});

test.each([
  ['the weight decides', 1, 1000, 500, '零担按重量：1000 kg × 0.5 元', false],
  ['as much by volume as by weight', 4, 800, 400, '零担按体积：4 CBM × 100 元', false],
  ['exactly the minimum', 2, 0, 200, '零担按体积：2 CBM × 100 元', false],
  ['less than the minimum', 1, 0, 200, '零担按体积：1 CBM × 100 元，低于最低一票 200 元，按最低一票计', true],
])('a part load: %s', (_, totalCbm, totalKg, cost, basis, minChargeApplied) => {
  expect(ltlFreight(ltl, 300, totalCbm, totalKg)).toEqual({ cost, basis, mode: 'ltl', minChargeApplied });
});

test('a truck costs its start and its way', () => {
  expect(truckFreight(truck, 100.5)).toMatchObject({
    cost: 1052.25,
    basis: '4.2m：起步 600 + 4.5 元/km × 100.5 km',
  });
  expect(() => truckFreight(truck, 0)).toThrow('里程必须是正数');
});

test('a real price corrects the next estimate, unless it makes no sense', () => {
  expect([biasFromActual(900, 1000), biasFromActual(0, 1000), biasFromActual(900, -1)]).toEqual([
    1.1111,
    null,
    null,
  ]);
  expect(applyBias(900, 1.1111)).toEqual({ cost: 999.99, applied: true });
  for (const factor of [0, Number.NaN, null])
    expect(applyBias(1000, factor)).toEqual({ cost: 1000, applied: false });
  expect(freightRange(1000)).toEqual({ low: 880, high: 1120 });
});

test('nothing is calculated with rates that nobody filled in', () => {
  expect(validateFreightConfig(null, today).missing).toEqual([
    '整车运价（至少一种车型的起步价与每公里单价）',
    '零担运价（按公里分段的元/CBM 与最低一票）',
  ]);
  expect(validateFreightConfig(config, '2026-06-30')).toEqual({ ready: true, missing: [], warnings: [] });
  const odd = { ...config, trucks: [{ ...truck, ratePerKm: 14 }], ltl: [band(300, 211), band(800, 19)] };
  expect(validateFreightConfig(odd, today).warnings).toEqual([
    '4.2m 每公里 14 元，明显高于常见区间，请核对',
    '零担 211 元/CBM 偏高，请核对',
    '零担 19 元/CBM 偏低，可能漏算附加费',
    '运价已超过 180 天未更新，建议向货代复核',
  ]);
  const swapped = { ...config, ltl: ltl.toReversed() };
  expect(freightConfigSchema.safeParse(swapped).error?.issues[0]?.message).toBe(
    '零担须覆盖 ≤300km / ≤800km / >800km',
  );
});

test('the form names each missing number once, and leaves out trucks without any', () => {
  const draft = emptyFreightDraft();
  const [first, ...others] = draft.trucks;
  const started = {
    ...draft,
    ltl,
    updatedAt: '2026-02-30',
    trucks: [{ ...first, model: '4.2m', baseFee: 0 } as never, ...others],
  };
  expect(checkFreightDraft(started, today)).toMatchObject({
    ready: false,
    missing: ['4.2m 的每公里单价', '4.2m 的载重', '4.2m 的容积', '运价确认日期'],
    config: null,
  });
  expect(checkFreightDraft(draft, today).missing).toContain('>800km 的最低一票');
  const complete = { ...config, trucks: [{ ...truck, model: ' 4.2m ' }, ...others] };
  expect(checkFreightDraft(complete, today)).toMatchObject({ ready: true, missing: [], config });
});

test.each([
  ['2025-04-01', { ageDays: 90, needsReview: false }],
  ['2025-04-02', { ageDays: 91, needsReview: true }],
  ['2025-06-30', { ageDays: 180, expired: false, expiredOn: '2025-06-30' }],
  ['2025-07-01', { ageDays: 181, expired: true, overdueDays: 1 }],
  ['2024-12-31', { ageDays: 0 }],
])('rates confirmed on new year, looked at on %s', (day, validity) => {
  expect(freightRateValidity('2025-01-01', day)).toMatchObject(validity);
});

test('the day of a freight rate is that of the machine', () => {
  expect(freightToday(new Date(2026, 0, 5, 0, 1))).toBe('2026-01-05');
  expect(freightToday(new Date(2026, 0, 5, 23, 59))).toBe('2026-01-05');
});

test('rates that nobody confirmed have no age', () => {
  for (const day of [undefined, '2025-02-30']) {
    expect(freightRateValidity(day, today)).toEqual({
      ageDays: null,
      needsReview: false,
      expired: false,
      overdueDays: 0,
    });
  }
});

const leg = (included: boolean, required = true) => ({ required, included });
const expired = (key: string, expiredOn?: string) => ({
  key,
  estimate: true,
  ...(expiredOn && { expiredOn }),
});
test.each<[string, Parameters<typeof quoteFreightStatement>, string[]]>([
  ['an old quote without freight', [false, []], ['Freight not included.']],
  [
    'no leg is in the price',
    [{ inland: leg(false), ocean: leg(false, false) }, []],
    ['Freight not included.', 'Inland freight not included.'],
  ],
  [
    'one leg is missing',
    [{ inland: leg(true), ocean: leg(false) }, [], 'zh'],
    ['不含海运费（国际运输）。', 'Included freight is subject to final booking. Rate valid for 7 days.'],
  ],
  [
    'all in the price',
    [{ inland: leg(true), ocean: leg(true) }, [expired('inland'), expired('duty', '2026-01-01')]],
    ['Ocean/Inland freight is subject to final booking. Rate valid for 7 days.'],
  ],
  [
    'rates have expired, two on one day',
    [
      true,
      [expired('freight', '2026-02-01'), expired('inland', '2026-01-01'), expired('lastMile', '2026-02-01')],
    ],
    [
      'Freight rate expired on 2026-01-01, subject to reconfirmation.',
      'Freight rate expired on 2026-02-01, subject to reconfirmation.',
    ],
  ],
])('what a document says of its freight: %s', (_, given, lines) => {
  expect(freightStatementLines(quoteFreightStatement(...given))).toEqual(lines);
});
