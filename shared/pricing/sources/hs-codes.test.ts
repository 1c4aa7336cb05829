import { expect, test } from 'vitest';
import { lookupBuiltinHs, resolveHsMatch } from './hs-codes.ts';
import { parseHsciqRows, parsePercent } from './hs-rows.ts';

test.each([
  ['13%', 13],
  ['9.5 %', 9.5],
  ['出口 0%', 0],
  ['13', null],
  ['', null],
  ['150%', null],
  [13, null],
])('the rate %j reads as %s', (text, percent) => {
  expect(parsePercent(text)).toBe(percent);
});

const row = (HSCode: string, HSName: string, ExportTaxRebateRate = '13%') => ({
  HSCode,
  HSName,
  ExportTaxRebateRate,
});

test('only codes that can be used are kept, those named like the keyword first', () => {
  const rows = [
    row('1234567890', 'Pump parts'),
    { ...row('8413709990', '  Water PUMP '), Regulatory: ' A ', Units: '台' },
    row('8413700000', 'Pump', ''),
    { ...row('8413700001', 'Pump'), Status: 2 },
    row('123', 'Pump'),
    row('1000000000', 'Valve'),
    null,
  ];
  expect(parseHsciqRows(rows, ' pump')).toEqual([
    { code: '1234567890', name: 'Pump parts', rebateRate: 13 },
    { code: '8413709990', name: 'Water PUMP', rebateRate: 13, regulatory: 'A', units: '台' },
    { code: '1000000000', name: 'Valve', rebateRate: 13 },
  ]);
  expect(parseHsciqRows({ data: rows }, 'pump')).toEqual([]);
});

test.each([
  ['不锈钢保温杯', '9617002000'],
  // "灯具" alone would not do; two words do.
  ['LED灯泡', '9405420000'],
  ['水泵', undefined],
  [' ', undefined],
])('without the tariff service "%s" is %s', (keyword, code) => {
  expect(lookupBuiltinHs(keyword)?.code).toBe(code);
});

test('a rebate rate is typed, answered or estimated, and 0 is a rate', () => {
  const apiRows = [row('7326909000', '保温杯', '9%')];
  const keyword = '保温杯';
  expect(resolveHsMatch({ override: 0, apiRows, keyword })).toMatchObject({ value: 0, source: 'override' });
  expect(resolveHsMatch({ apiRows, keyword })).toEqual({
    value: 9,
    source: 'api',
    note: '海关接口返回 1 条匹配，采用 7326909000',
  });
  expect(resolveHsMatch({ override: null, keyword })).toMatchObject({ value: 13, source: 'builtin' });
  expect(resolveHsMatch({ keyword: '水泵' })).toMatchObject({ source: 'missing' });
});
