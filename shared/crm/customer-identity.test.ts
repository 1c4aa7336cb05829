import { expect, test } from 'vitest';
import {
  type IdentityContact,
  normalizeCustomerPhone,
  planCustomerMerges,
  typedPhone,
} from './customer-identity.ts';

test.each([
  ['+86 138-0013-8000', '+8613800138000'],
  ['+86（138）0013 8000', '+8613800138000'],
  ['+86\u00a0138—0013—8000', '+8613800138000'],
  ['+86.138.0013.8000', null],
  ['008613800138000', null],
  ['8613800138000', null],
  [8613800138000, null],
])('the phone %s is %s', (raw, phone) => {
  expect(normalizeCustomerPhone(raw)).toBe(phone);
});

test.each([
  [' +49 151 12345678 ', '+4915112345678'],
  ['+49 (0)171 123 45 67', '+491711234567'],
  ['+44（0）20-7946-0958', '+442079460958'],
  ['+39 (0)2 1234 5678', '+390212345678'],
  ['+1 (202) 555-0100', '+12025550100'],
  ['+33 1.42.68.53.00', '+33142685300'],
  ['+49 (0)151 / 12345678', '+4915112345678'],
  ['+49/35971/12345', '+493597112345'],
  ['\u202A+49 171\u200B3920142\u202C', '+491713920142'],
  ['+49 171 1234567/8', null],
  ['+49 89 123/4', null],
  ['+376 312345 / 312346', null],
  ['0171 1234567', null],
])('a card’s %s is %s', (text, phone) => {
  expect(typedPhone(text)).toBe(phone);
});

test('contacts of one phone become one customer, whatever their names', () => {
  const contact = (id: string, given: Partial<IdentityContact>): IdentityContact => ({
    id,
    accountId: 'sales',
    phone: '+8613800138000',
    name: '',
    alias: null,
    company: null,
    createdAt: '2026-01-02T00:00:00Z',
    lastSeenAt: '2026-01-02T00:00:00Z',
    origin: 'manual',
    ...given,
  });
  const plan = planCustomerMerges([
    contact('c', {
      name: 'Ana',
      company: 'Old Co',
      createdAt: '2026-01-01T08:00:00+08:00',
      origin: 'whatsapp_sync',
    }),
    contact('b', { phone: '+86 138 0013 8000', accountId: 'export', name: 'Ana', alias: ' Ms Ana ' }),
    contact('a', { company: ' ', lastSeenAt: '2026-02-01T00:00:00Z' }),
    contact('e', { phone: '+34600000000' }),
    contact('g', { phone: '13800', name: 'Ana' }),
    contact('f', { phone: null, name: 'Ana' }),
  ]);

  expect(plan).toEqual({
    groups: [
      {
        phone: '+34600000000',
        name: '+34600000000',
        company: '',
        aliases: [],
        firstSeenAt: '2026-01-02T00:00:00.000Z',
        lastSeenAt: '2026-01-02T00:00:00.000Z',
        createdSource: 'manual',
        contacts: [{ id: 'e', accountId: 'sales' }],
      },
      {
        phone: '+8613800138000',
        name: 'Ana',
        company: 'Old Co',
        aliases: ['Ms Ana'],
        firstSeenAt: '2026-01-01T00:00:00.000Z',
        lastSeenAt: '2026-02-01T00:00:00.000Z',
        createdSource: 'history_sync',
        contacts: [
          { id: 'a', accountId: 'sales' },
          { id: 'b', accountId: 'export' },
          { id: 'c', accountId: 'sales' },
        ],
      },
    ],
    pending: [
      { contactId: 'f', accountId: 'sales', phone: null, reason: '号码缺失' },
      { contactId: 'g', accountId: 'sales', phone: '13800', reason: '号码不能规范化为含国家码的 E.164 格式' },
    ],
    mergedGroups: 1,
    mergedContacts: 3,
  });
});
