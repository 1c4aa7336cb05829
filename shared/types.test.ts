import { expect, test } from 'vitest';
import { isE164PhoneNumber } from './types.ts';

test.each([
  ['+86138001', true],
  ['+861380013800098', true],
  ['+8613800', false],
  ['+8613800138000987', false],
  ['8613800138000', false],
  ['+0861380013', false],
  ['+86 138 0013 8000', false],
  ['+8613800138000\n', false],
  ['+８６13800138000', false],
])('%j is a phone number in full: %s', (value, valid) => {
  expect(isE164PhoneNumber(value)).toBe(valid);
});
