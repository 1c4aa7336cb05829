import { expect, test } from 'vitest';
import { formatGrouped, roundFixed, roundScaled, sumAmounts } from './rounding.ts';

test.each([
  [1.115, 2, 1.12, 1.11, '1.12'],
  [1.005, 2, 1, 1, '1.01'],
  [0.125, 2, 0.13, 0.13, '0.13'],
  [-0.125, 2, -0.12, -0.13, '-0.13'],
  [100.5, 0, 101, 101, '101'],
  [1234567.891, 2, 1234567.89, 1234567.89, '1,234,567.89'],
  [12, 2, 12, 12, '12.00'],
])('%d to %d decimals', (value, decimals, scaled, fixed, text) => {
  expect(roundScaled(value, decimals)).toBe(scaled);
  expect(roundFixed(value, decimals)).toBe(fixed);
  expect(formatGrouped(value, decimals)).toBe(text);
});

test('a text may drop zeros and shows no minus before nothing', () => {
  expect(formatGrouped(1.2, 4, 2)).toBe('1.20');
  expect(formatGrouped(1.2345, 4, 2)).toBe('1.2345');
  expect(formatGrouped(-0.001, 2)).toBe('0.00');
});

test('a sum has no binary tail, and is unknown as soon as one amount is', () => {
  expect([sumAmounts([0.1, 0.2]), sumAmounts([]), sumAmounts([1, null, 2])]).toEqual([0.3, 0, null]);
});
