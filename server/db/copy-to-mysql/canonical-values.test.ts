import { expect, test } from 'vitest';
import { normalizeTemporal } from './canonical-values.ts';

test.each([
  [null, null],
  [new Date('2024-05-01T16:09:10.123+08:00'), '2024-05-01T08:09:10.123Z'],
  ['2024-05-01T08:09:10.123Z', '2024-05-01T08:09:10.123Z'],
  ['2024-05-01 08:09:10', '2024-05-01T08:09:10.000Z'],
  ['2024-05-01 08:09:10.5', '2024-05-01T08:09:10.500Z'],
  ['2024-05-01 08:09:10.5+08:00', '2024-05-01T00:09:10.500Z'],
])('the time %s is read as %s', (value, expected) => {
  expect(normalizeTemporal(value)).toBe(expected);
});

test('what is no time is refused', () => {
  expect(() => normalizeTemporal('soon')).toThrow('Invalid temporal database value: soon');
});
