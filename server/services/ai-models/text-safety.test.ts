import { expect, test } from 'vitest';
import { draftSafeText } from './text-safety.ts';

test('lines on costs and profits reach nobody, the others stay', () => {
  expect(draftSafeText('规格 10cm；底价另议；\n颜色红')).toBe('规格 10cm；\n颜色红');
  expect(draftSafeText('Size 10\r\nour  cost is low\r\nRed')).toBe('Size 10\nRed');
  expect(draftSafeText('Colour red. Our profit is 12%')).toBe('');
});
