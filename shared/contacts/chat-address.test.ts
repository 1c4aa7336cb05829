import { expect, test } from 'vitest';
import { addressForms, isAddressOf, personKey, phoneForms, phoneOfAddress } from './chat-address.ts';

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

test.each([
  ['+4915112345678', '+4915112345678'],
  ['+5511987654321', '+551187654321'],
  ['+5215512345678', '+525512345678'],
  ['+5491123456789', '+541123456789'],
  // A landline.
  ['+551133334444', '+551133334444'],
])('%s is looked for as %s, too', (dialled, known) => {
  expect(phoneForms(dialled)).toEqual([...new Set([dialled, known])]);
  expect(phoneForms(known)).toEqual([...new Set([known, dialled])]);
  const addressOf = (phone: string) => `${phone.slice(1)}@s.whatsapp.net`;
  expect(addressForms(addressOf(known))).toEqual(phoneForms(known).map(addressOf));
});

test('an address without a number has none', () => {
  expect(['99887766@lid', 'former:1', ''].map(phoneOfAddress)).toEqual(['', '', '']);
});
