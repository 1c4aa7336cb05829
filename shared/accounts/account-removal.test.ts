import { expect, test } from 'vitest';
import { accountRemovalConfirmation } from './account-removal.ts';

test.each([
  ['+49 171 3920142', '\u202A+49 171 3920142\u202C', true, true],
  ['+4915112345678', '+49 (151) 1234-5678', true, true],
  ['+4915112345678', '4915112345678', true, true],
  ['+4915112345678', '15112345678', true, false],
  ['+4915112345678', '+4915112345678 ja', true, false],
  ['Sales EU', ' Sales EU ', false, true],
  ['Sales EU', 'sales eu', false, false],
])('the removal of %j is confirmed by typing %j (phone: %s): %s', (expected, typed, isPhone, confirms) => {
  expect(accountRemovalConfirmation(expected, typed, isPhone)).toBe(confirms);
});
