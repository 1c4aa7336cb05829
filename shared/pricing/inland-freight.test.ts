import { expect, test } from 'vitest';
import { inlandFreight } from './inland-freight.ts';

type Input = Partial<Parameters<typeof inlandFreight>[0]>;
const compare = (input: Input) => inlandFreight({ distanceKm: 100, totalCbm: 0, totalKg: 0, ...input });
const truck = {
  model: '4.2m',
  label: '4.2m',
  baseFee: 600,
  ratePerKm: 4.5,
  capacityCbm: 18,
  capacityKg: 2500,
};
const ltl = (ratePerCbm: number) => ({ ratePerKg: 0.9, ratePerCbm, minimumCharge: 300 });

test.each<[string, Input, string, number, string | undefined]>([
  [
    'a truck with room left',
    { totalCbm: 10, totalKg: 1000 },
    '4.2m 厢车',
    1050,
    '这车还空 8 CBM。装满的话每方成本从 105 元降到 58.33 元（省 46.67 元/CBM），可以问客户要不要凑单',
  ],
  [
    'a part load near its limit',
    { totalCbm: 1, totalKg: 100 },
    '零担拼车',
    380,
    '再加约 1.76 CBM（约 176%），零担价就会超过4.2m 厢车的 1,050 元，那时候直接包车',
  ],
  [
    'a part load far from its limit',
    { totalCbm: 2, totalKg: 100, ltl: ltl(100) },
    '零担拼车',
    300,
    '零担比包车省 750 元；要凑到包车更划算，得再多 8.5 CBM 以上',
  ],
  [
    'a part load that the user wants although a truck is cheaper',
    { totalCbm: 5, totalKg: 100, mode: 'ltl' },
    '零担拼车',
    1900,
    '现在这票货已经 5 CBM，超过零担与包车的临界点 2.76 CBM，改包车更划算',
  ],
  [
    'the same, made dear by its weight',
    { totalCbm: 1, totalKg: 2000, mode: 'ltl' },
    '零担拼车',
    1800,
    undefined,
  ],
  ['a truck that the user wants', { totalCbm: 17, mode: 'ftl', ltl: ltl(20) }, '4.2m 厢车', 1050, undefined],
  ['weight alone', { totalKg: 2500 }, '4.2m 厢车', 1050, undefined],
  [
    'the same price for both',
    { totalCbm: 10.5, trucks: [truck], ltl: ltl(100) },
    '4.2m',
    1050,
    expect.any(String),
  ],
])('%s', (_, input, label, cost, suggestion) => {
  const result = compare(input);
  expect(result.best).toMatchObject({ label, cost });
  expect(result.suggestion).toEqual(suggestion);
});

test('goods that no truck holds go with the cheapest convoy', () => {
  const result = compare({ distanceKm: 300, totalCbm: 100, totalKg: 3000 });
  expect(result.options.map(({ label, cost }) => [label, cost])).toEqual([
    ['9.6m 厢车 × 2', 7100],
    ['零担拼车', 38_000],
  ]);
  expect(result.best.detail).toBe(
    '9.6m 厢车：起步 1,300 + 7.5 元/km × 300 km = 3,550 × 2 车（体积超 42 CBM）',
  );
  expect(result.warnings).toEqual(['一辆车装不下，最少需要 2 车（9.6m 厢车 × 2）；拆成零担或分批走可能更省']);
});

test('a truck is measured by its own size, also when its name begins like that of another', () => {
  const large = { ...truck, label: '4.2m 高栏', baseFee: 500, capacityCbm: 20 };
  expect(compare({ totalCbm: 10, mode: 'ftl', trucks: [truck, large] })).toMatchObject({
    best: { label: '4.2m 高栏' },
    loadFactor: 50,
  });
});

test.each([
  [109, 1],
  // 1100 against 1000.
  [110, 0],
])('a truck that costs %i %% of a part load is near it: %i', (percent, count) => {
  const trucks = [{ ...truck, baseFee: percent * 10 - 450 }];
  expect(compare({ totalCbm: 10, trucks, ltl: ltl(100) }).warnings).toHaveLength(count);
});

test.each<[Input, string]>([
  [{ distanceKm: 0, totalCbm: 1 }, '里程必须大于 0 公里'],
  [{ totalCbm: -1 }, '总体积不能为负数'],
  [{ totalKg: Number.NaN }, '总重量不能为负数'],
  [{}, '总体积与总重量不能同时为 0'],
  [{ totalCbm: 1, trucks: [] }, '至少需要一个车型模板'],
])('%j is refused', (input, message) => {
  expect(() => compare(input)).toThrow(message);
});
