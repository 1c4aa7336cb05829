import { expect, test } from 'vitest';
import { parseLanePaste } from './lane-paste.ts';
import {
  type LaneRate,
  laneCharge,
  laneRateInputSchema,
  laneRateStatus,
  matchLaneRate,
} from './lane-rates.ts';

const today = '2026-03-10';
const lane = (change: Partial<LaneRate> = {}): LaneRate => ({
  id: 'a',
  originPort: 'Shanghai',
  destinationPort: 'New York',
  containerType: '40HQ',
  rate: 3000,
  currency: 'USD',
  unit: 'container',
  validFrom: '2026-01-01',
  validUntil: '2026-03-31',
  updatedBy: 'anna',
  updatedAt: '2026-01-01T00:00:00.000Z',
  ...change,
});
const longer = lane({ id: 'longer', validUntil: '2026-04-30' });
const corrected = lane({ id: 'corrected', updatedAt: '2026-02-01T00:00:00.000Z' });
// What a forwarder asks from today, for a week.
const newest = lane({ id: 'newest', validFrom: today, validUntil: '2026-03-17' });
const expired = lane({ id: 'expired', validUntil: '2026-03-09', updatedAt: '2026-03-09T00:00:00.000Z' });
const older = lane({ id: 'older', validUntil: '2026-03-01' });
const future = lane({ id: 'future', validFrom: '2026-03-11', validUntil: '2026-12-31' });

test.each([
  ['the one that began last', [longer, newest, corrected, future], 'newest'],
  ['of these the one that was entered last', [longer, corrected], 'corrected'],
  ['of these the one that lasts longest', [lane(), longer, expired], 'longer'],
  ['an expired one only where nothing else is, and then the last', [older, expired, future], 'expired'],
  ['none before its time', [future], undefined],
])('of several lanes, %s', (_, lanes, id) => {
  expect(matchLaneRate(lanes, ' SHANGHAI', 'Ｎｅｗ  york', '40HQ', today)?.id).toBe(id);
});

test('how long a lane still holds', () => {
  const until = (validUntil: string) => laneRateStatus(lane({ validUntil }), today);
  expect([until('2026-03-09'), until(today), until('2026-03-17'), until('2026-03-18')]).toEqual([
    '已过期',
    '即将过期',
    '即将过期',
    '有效',
  ]);
  expect(laneRateStatus(future, today)).toBe('未生效');
});

test('a shared container is paid by volume or weight, a whole one by its number', () => {
  const shared = lane({ containerType: 'LCL', unit: 'RT', rate: 50 });
  const charge = (totalCbm?: number, totalKg?: number) =>
    laneCharge(shared, { containerCount: 9, totalCbm, totalKg });
  expect(charge(3, 500)).toEqual({ amount: 150, rt: 3 });
  expect(charge(1, 2500)).toEqual({ amount: 125, rt: 2.5 });
  expect(() => charge(3)).toThrow('LCL 请填写总体积与总重量，以核算 RT');
  expect(() => charge(0, 0)).toThrow('LCL 的计费 RT 必须大于 0');
  expect(laneCharge(lane(), { containerCount: 2 })).toEqual({ amount: 6000, rt: null });
});

test('all that is wrong with a lane is named at once', () => {
  const {
    id: _,
    updatedBy: __,
    updatedAt: ___,
    ...input
  } = lane({ containerType: 'LCL', validUntil: '2025-01-01' });
  expect(laneRateInputSchema.safeParse(input).error?.issues.map(({ message }) => message)).toEqual([
    '截止日期不能早于生效日期',
    '拼箱单位须为 RT，整柜单位须为每柜',
  ]);
});

const defaults = { currency: 'USD', validFrom: '2026-03-10', validUntil: '2026-03-17' };
const paste = (text: string) => parseLanePaste(text, defaults);

test.each([
  ['深圳 → Hamburg\t40hq\t1,200 EUR', { originPort: '深圳', rate: 1200, currency: 'EUR', unit: 'container' }],
  ['深圳 - Hamburg,20GP,"$1,200.50"', { destinationPort: 'Hamburg', rate: 1200.5, currency: 'USD' }],
  ['深圳至汉堡|lcl|￥380', { containerType: 'LCL', rate: 380, currency: 'CNY', unit: 'RT' }],
  ['深圳/汉堡,40HQ,900', { rate: 900, currency: 'USD' }],
])('"%s" is a lane', (line, value) => {
  expect(paste(line)).toEqual([
    { line: 1, value: expect.objectContaining({ ...defaults, ...value }), error: '' },
  ]);
});

test.each([
  ['深圳 → 汉堡,40HQ,1,200', '需要三列'],
  ['深圳 → 汉堡,40HQ,"1200', '需要三列'],
  ['深圳-汉堡,40HQ,1200', '航线请写成'],
  ['深圳 → 汉堡 → 鹿特丹,40HQ,1200', '航线请写成'],
  ['深圳 → 汉堡,40HQ,电询', '价格无法识别'],
  // Whether this is 1200.50 or 120050 nobody can tell.
  ['深圳 → 汉堡\t40HQ\t1200,50', '价格无法识别'],
  ['深圳 → 汉堡,45HQ,1200', '柜型须为 20GP、40HQ、LCL'],
])('"%s" is refused', (line, error) => {
  expect(paste(line)).toEqual([{ line: 1, value: null, error: expect.stringContaining(error) }]);
});

test('lines keep their numbers, and too many are refused whole', () => {
  const rows = paste('\n航线,柜型,价格\r\n\r\n深圳 → 汉堡,40HQ,1200\r\n深圳,40HQ,1200\n');
  expect(rows.map(({ line, error }) => [line, error === ''])).toEqual([
    [3, true],
    [4, false],
  ]);
  expect(() => paste('x\n'.repeat(201))).toThrow('每次最多导入 200 行');
});
