import { expect, test } from 'vitest';
import { formatLocalDateTime, formatShanghaiDateTime } from './dates.ts';
import {
  fromLocalDateTime,
  fromShanghaiDateTime,
  toLocalDateTime,
  toShanghaiDateTime,
} from './time-fields.ts';

test('times are those of this computer, and midnight is 00', () => {
  const midnight = new Date(2025, 2, 8, 0, 5).toISOString();
  expect(formatLocalDateTime(midnight)).toBe('2025/3/8 00:05:00');
  expect(fromLocalDateTime('2025-03-08T00:05')).toBe(midnight);
  expect(fromLocalDateTime('')).toBeNull();
  expect(toLocalDateTime(midnight)).toBe('2025-03-08T00:05');
  expect([toLocalDateTime(null), toLocalDateTime('soon')]).toEqual(['', '']);
});

test('times of customers are those of China on any computer', () => {
  const afterMidnight = '2025-03-07T16:05:00.000Z';
  expect(formatShanghaiDateTime(afterMidnight)).toBe('2025/3/8 00:05');
  expect(toShanghaiDateTime(afterMidnight)).toBe('2025-03-08T00:05');
  expect(fromShanghaiDateTime('2025-03-08T00:05')).toBe(afterMidnight);
  expect(fromShanghaiDateTime('')).toBeNull();
});
