import { expect, test } from 'vitest';
import { salesAmountSchema } from './customer-sales.ts';
import {
  type CurrentSalesRecord,
  customerSalesOwnerScope,
  newestFeedback,
  summarizeCustomerSales,
} from './sales-records.ts';

const won = (amount: string | null, currency: 'USD' | 'EUR' | null, action = 'create') =>
  ({ kind: 'outcome', current: { action, outcome: 'won', amount, currency } }) as CurrentSalesRecord;

test('what was won is summed exactly by currency, and unknown as soon as one amount is', () => {
  const records = [won('10.10', 'USD'), won('0.9', 'USD'), won('999999999999.99', 'EUR'), won('0.01', 'EUR')];
  expect(summarizeCustomerSales([...records, won('5', 'USD', 'retract'), won(null, null)])).toEqual([
    { currency: 'EUR', amount: '1000000000000.00', count: 2 },
    { currency: 'USD', amount: '11.00', count: 2 },
    { currency: null, amount: null, count: 1 },
  ]);
  expect(summarizeCustomerSales([...records, won('1.234', 'USD')])[1]).toEqual({
    currency: 'USD',
    amount: null,
    count: 3,
  });
});

test('amounts are decimal texts without tricks', () => {
  const accepted = [
    '0',
    '0.5',
    '12.30',
    '999999999999.99',
    '00',
    '012',
    '1.',
    '.5',
    '1.234',
    '-1',
    '1000000000000',
  ].filter((amount) => salesAmountSchema.safeParse(amount).success);
  expect(accepted).toEqual(['0', '0.5', '12.30', '999999999999.99']);
});

test('the last word is the latest instant, whatever offset it is written with', () => {
  const said = (id: string, occurredAt: string) => ({ id, current: { occurredAt } }) as CurrentSalesRecord;
  const records = [said('a', '2026-01-05T16:30:00+08:00'), said('b', '2026-01-05T09:00:00Z')];
  expect(newestFeedback(records)?.id).toBe('b');
  expect(newestFeedback([])).toBeUndefined();
});

test('a customer on accounts of two owners belongs to neither list', () => {
  const accounts = [
    { id: '1', ownerUserId: 'anna' },
    { id: '2', ownerUserId: 'anna' },
    { id: '3', ownerUserId: 'ben' },
  ];
  const scopes = [['1', '2'], ['1', '3'], ['1', '4'], []].map((ids) =>
    customerSalesOwnerScope(accounts, ids),
  );
  expect(scopes).toEqual(['anna', null, null, null]);
});
