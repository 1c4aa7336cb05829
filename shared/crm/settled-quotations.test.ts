import { expect, test } from 'vitest';
import type { CurrentSalesRecord } from './sales-records.ts';
import { settledQuotations } from './settled-quotations.ts';

const at = (hour: number, rest = ':00.000Z') => `2026-01-05T${String(hour).padStart(2, '0')}:00${rest}`;
const offer = (id: string, rootId: string, hour: number, conversationId = 'chat') => ({
  id,
  rootId,
  conversationId,
  createdAt: at(hour, ':30.000Z'),
});
const offers = [
  offer('first', 'first', 8),
  offer('second', 'first', 9),
  offer('later', 'first', 12),
  offer('other', 'other', 9),
  offer('elsewhere', 'elsewhere', 9, 'another chat'),
];
const noted = (quoteId: string | null, current: object, hour = 10) =>
  ({
    id: `${quoteId} ${hour}`,
    quoteId,
    conversationId: 'chat',
    kind: 'outcome' in current ? 'outcome' : 'quote_feedback',
    current: { action: 'create', occurredAt: at(hour), createdAt: at(hour), ...current },
  }) as CurrentSalesRecord;

test.each([
  ['a deal ends all versions until then', [noted('first', { outcome: 'won' })], ['first', 'second']],
  [
    'also one that was noted for an earlier hour',
    [noted('later', { outcome: 'lost' })],
    ['first', 'second', 'later'],
  ],
  ['one within the minute of its quotation', [noted('first', { outcome: 'won' }, 9)], ['first', 'second']],
  [
    'one without a quotation ends the chat’s',
    [noted(null, { outcome: 'won' })],
    ['first', 'second', 'other'],
  ],
  ['a refusal ends the one that was refused', [noted('second', { feedback: 'rejected' })], ['second']],
  [
    'the last feedback counts',
    [noted('second', { feedback: 'rejected' }, 9), noted('second', { feedback: 'considering' })],
    [],
  ],
  ['a pause ends nothing', [noted('first', { outcome: 'paused' })], []],
  ['nor does what was taken back', [noted('first', { outcome: 'won', action: 'retract' })], []],
  ['or is still to come', [noted('first', { outcome: 'won' }, 20)], []],
])('%s', (_, sales, expected) => {
  expect([...settledQuotations(offers, sales, Date.parse(at(15))).keys()]).toEqual(expected);
});
