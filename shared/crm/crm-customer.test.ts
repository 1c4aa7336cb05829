import { expect, test } from 'vitest';
import {
  type CustomerRow,
  dedupeCustomerList,
  matchesCustomerSearch,
  sortCustomersByDue,
} from './crm-customer.ts';
import type { CrmWorkItem } from './crm-overview.ts';
import { groupCustomerQuoteAmounts } from './customer-profile.ts';

const row = (given: Partial<CustomerRow>) =>
  ({
    id: 'a',
    name: 'Ana',
    company: 'Acme',
    phone: '+8613800138000',
    aliases: [],
    lastAt: null,
    accountIds: [],
    accounts: [],
    contactIds: [],
    conversationIds: [],
    waitingConversations: [],
    work: [],
    lastCustomerAt: null,
    lastOurAt: null,
    contactedThisWeek: false,
    ...given,
  }) as unknown as CustomerRow;

test('rows of one number become one, under the name seen last', () => {
  const rows = [
    row({ id: 'old', name: 'Ana', lastAt: '2026-01-01', contactIds: ['1', '2'], contactedThisWeek: true }),
    row({
      id: 'new',
      name: 'Ana Sol',
      lastAt: '2026-01-02',
      contactIds: ['2', '3'],
      lastOurAt: '2026-01-02',
    }),
    row({ id: 'other', name: 'Ana', phone: '+4930123456' }),
  ];
  expect(dedupeCustomerList(rows)).toMatchObject([
    { id: 'new', name: 'Ana Sol', aliases: ['Ana'], contactIds: ['2', '3', '1'], contactedThisWeek: true },
    { id: 'other' },
  ]);
});

test.each([
  ['', true],
  ['138 0013', true],
  ['（138）–0013', true],
  ['acme', true],
  ['bob', false],
])('a search for "%s" finds the customer: %s', (search, found) => {
  expect(matchesCustomerSearch(row({}), search)).toBe(found);
});

test('customers come by what was planned for them; what was only suggested is due at no time', () => {
  const customer = (id: string, dueAt: string, given: Partial<CrmWorkItem>) =>
    row({ id, dueAt, work: [{ dueAt, verification: 'confirmed', ...given } as CrmWorkItem] });
  const sorted = sortCustomersByDue(
    [
      customer('suggested', '2026-01-01', { kind: 'followup', verification: 'unverified' }),
      customer('later', '2026-01-03', { kind: 'workflow' }),
      customer('sooner', '2026-01-02', { kind: 'followup' }),
    ],
    'all',
  );
  expect(sorted.map(({ id }) => id)).toEqual(['sooner', 'later', 'suggested']);
});

test('of each quotation the last revision that was sent counts', () => {
  const quote = (rootId: string, revision: number, amount: number | null, given: object = {}) => ({
    rootId,
    revision,
    amount,
    type: 'QUOTATION',
    status: 'sent',
    currency: 'USD',
    ...given,
  });
  const documents = [
    quote('a', 1, 5),
    quote('a', 2, 7),
    quote('a', 3, 9, { status: 'draft' }),
    quote('b', 1, 0.1),
  ];
  expect(groupCustomerQuoteAmounts(documents)).toEqual([{ currency: 'USD', amount: 7.1 }]);
  expect(groupCustomerQuoteAmounts([...documents, quote('c', 1, null)])).toEqual([
    { currency: 'USD', amount: null },
  ]);
});
