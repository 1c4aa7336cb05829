import { expect, test } from 'vitest';
import { normalizeLoginPhone } from './login-phone.ts';

test.each([
  ['+86', ' 138-5555.0142 ', '+8613855550142'],
  ['+44', '(0) 7700 900142', '+4407700900142'],
  ['+86', '+49 (155) 5555-0142', '+4915555550142'],
  ['+86', '\u202A+49 155 55550142\u202C', '+4915555550142'],
  ['+86', '12345', undefined],
  ['+86', '1385555014a', undefined],
  ['+86', '１３８５５５５０１４２', undefined],
  ['+86', '+0123456789', undefined],
  ['+86', '+1234567890123456', undefined],
  ['+999', '13855550142', undefined],
  ['+86', '', undefined],
])('with %s chosen, %j is %s', (countryCode, typed, phone) => {
  expect(normalizeLoginPhone(countryCode, typed)).toBe(phone);
});
