import { expect, test } from 'vitest';
import { isAddressOf, personKey, phoneOfAddress } from './chat-address.ts';

test.each([
  ['4915112345678@s.whatsapp.net', '+4915112345678', true],
  ['4915112345678', '+4915112345678', true],
  ['4915112345678@s.whatsapp.net', '+4915112345679', false],
  // As people dial them, and as WhatsApp knows them.
  ['551187654321@s.whatsapp.net', '+5511987654321', true],
  ['551137654321@s.whatsapp.net', '+5511937654321', false],
  ['5215512345678', '+525512345678', true],
  ['5491123456789', '+541123456789', true],
  ['imported-file:4915112345678', '+4915112345678', false],
  ['imported-file:1', '', false],
])('%s writes to %s: %s', (address, phone, isTrue) => {
  expect(isAddressOf(address, phone)).toBe(isTrue);
});

test('one person has one key, however their number is written', () => {
  const keys = ['+49 151 1234-5678', '+4915112345678', '+551187654321', '+5511987654321', '99887766@lid'];
  expect(keys.map(personKey)).toEqual([
    ...['+4915112345678', '+4915112345678'],
    ...['+551187654321', '+551187654321'],
    '99887766@lid',
  ]);
});

test('an address without a number has none', () => {
  expect(['99887766@lid', 'former:1', ''].map(phoneOfAddress)).toEqual(['', '', '']);
});
