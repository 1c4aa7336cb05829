import { expect, test } from 'vitest';
import { parseJsonArray, toBoolean } from './records.ts';

test('a flag is set as true, 1 or "1" only', () => {
  expect([true, 1, '1'].map(toBoolean)).toEqual([true, true, true]);
  expect([false, 0, '0', null, undefined, 'true', 2].some(toBoolean)).toBe(false);
});

test('a JSON list gives its items, anything else the fallback', () => {
  expect(parseJsonArray('["a",1]', ['x'])).toEqual(['a', 1]);
  for (const value of ['{}', 'null', '[', '', null, undefined]) {
    expect(parseJsonArray(value)).toEqual([]);
    expect(parseJsonArray(value, ['x'])).toEqual(['x']);
  }
});
