import { expect, test } from 'vitest';
import { draftIdentityRedactor, draftSafeText } from './text-safety.ts';

test('lines on costs and profits reach nobody, the others stay', () => {
  expect(draftSafeText('规格 10cm；底价另议；\n颜色红')).toBe('规格 10cm；\n颜色红');
  expect(draftSafeText('Size 10\r\nour  cost is low\r\nRed')).toBe('Size 10\nRed');
  expect(draftSafeText('Colour red. Our profit is 12%')).toBe('');
});

test.each([
  [['US', 'M'], 'MOQ 5, USD 5, for US only', 'MOQ 5, USD 5, for 客户 only'],
  [['Anna', 'Anna Berg'], '请Anna Berg确认, Annabel', '请客户确认, Annabel'],
  [['王明'], '你好王明先生', '你好客户先生'],
  [['+49 (30) 1234', null, ''], 'Call +49 (30) 1234.', 'Call 客户.'],
])('the names %j are hidden in "%s"', (names, text, hidden) => {
  expect(draftIdentityRedactor(names)(text)).toBe(hidden);
});
