import { expect, test } from 'vitest';
import { type AnalyticsInput, analyticsAmount, customerAnalytics, shanghaiPeriod } from './analytics.ts';

test.each([
  ['day', '2024-05-08T03:00:00Z', '2024-05-07T16:00:00.000Z', '2024-05-08T16:00:00.000Z'],
  ['week', '2024-05-08T03:00:00Z', '2024-05-05T16:00:00.000Z', '2024-05-12T16:00:00.000Z'],
  ['month', '2024-05-08T03:00:00Z', '2024-04-30T16:00:00.000Z', '2024-05-31T16:00:00.000Z'],
  // A Sunday that is still one in China, and the first moment of its Monday.
  ['week', '2024-05-12T15:59:59.999Z', '2024-05-05T16:00:00.000Z', '2024-05-12T16:00:00.000Z'],
  ['week', '2024-05-12T16:00:00Z', '2024-05-12T16:00:00.000Z', '2024-05-19T16:00:00.000Z'],
  ['month', '2024-12-31T17:00:00Z', '2024-12-31T16:00:00.000Z', '2025-01-31T16:00:00.000Z'],
] as const)('the %s around %s', (kind, time, start, end) => {
  expect(shanghaiPeriod(kind, time)).toEqual({ start, end });
});

const may = { start: '2024-05-01T00:00:00.000Z', end: '2024-06-01T00:00:00.000Z' };
const now = Date.parse('2024-05-20T00:00:00Z');
const day = (date: string) => `2024-${date}T08:00:00.000Z`;

type Event = AnalyticsInput['events'][number];
let events = 0;

function event(kind: Event['kind'], date: string, given: Partial<Event> = {}): Event {
  return {
    id: String(events++),
    customerId: 'anna',
    accountId: 'sales',
    conversationId: 'chat',
    kind,
    source: 'system',
    occurredAt: day(date),
    createdAt: day(date),
    quoteId: null,
    quoteNumber: null,
    quoteRootId: null,
    documentType: null,
    currency: null,
    amount: null,
    ...given,
  };
}

const quote = (date: string, quoteId: string, amount: number | null, given: Partial<Event> = {}) =>
  event('quote_sent', date, {
    quoteId,
    quoteRootId: quoteId,
    documentType: 'QUOTATION',
    currency: 'USD',
    amount,
    ...given,
  });

const analysed = (given: Event[], range = may) =>
  customerAnalytics({ customers: [], events: given, tasks: [] }, range, now);

test('a quotation counts once, with its first send', () => {
  const { period } = analysed([
    quote('04-30', 'old', 5),
    quote('05-02', 'old', 5),
    quote('05-03', 'old 2', 5, { quoteRootId: 'old' }),
    quote('05-04', 'a', 0.1),
    quote('05-05', 'b', 0.2, { customerId: 'ben' }),
    quote('05-06', 'c', 7, { currency: null }),
    quote('05-06', 'd', 1, { currency: 'EUR' }),
    quote('05-07', 'e', null, { currency: 'EUR' }),
    quote('05-08', 'f', 1, { currency: 'EUR' }),
    quote('05-08', 'invoice', 1, { documentType: 'PI' }),
  ]);
  expect(period).toMatchObject({
    firstQuotations: 6,
    quotationRevisions: 1,
    quotationResends: 1,
    quotedCustomers: 2,
    amountsByCurrency: [
      { currency: 'EUR', amount: null },
      { currency: 'USD', amount: 0.3 },
      { currency: '未知币种', amount: null },
    ],
  });
});

test('only contact makes a customer followed, and only the newest message says who waits', () => {
  const { detailIds, period, current } = analysed([
    event('call', '05-02', { customerId: 'call', source: 'manual' }),
    event('call', '05-02', { customerId: 'unnoted' }),
    event('task_done', '05-02', { customerId: 'task', source: 'manual' }),
    event('message_in', '05-02', { customerId: 'answered' }),
    event('message_out', '05-03', { customerId: 'answered' }),
    event('message_in', '04-01', { customerId: 'waiting' }),
    event('message_in', '05-21', { customerId: 'later' }),
  ]);
  expect(detailIds).toMatchObject({
    followedCustomers: ['call', 'answered'],
    repliedCustomers: ['answered', 'later'],
    waitingForMeCustomers: ['waiting'],
  });
  expect([period.followedCustomers, current.waitingForMeCustomers]).toEqual([2, 1]);
});

test('new customers are counted by where they came from, and an empty range is refused', () => {
  const sources = ['chat', 'manual', 'import', 'history_sync', null];
  const customers = sources.map((createdSource, id) => ({
    id: String(id),
    firstSeenAt: may.start,
    createdSource,
  }));
  const late = { id: 'late', firstSeenAt: may.end, createdSource: 'chat' };
  const tasks = [
    { id: 'open', done: false, dueAt: day('05-19') },
    { id: 'done', done: true, dueAt: day('05-19') },
    { id: 'later', done: false, dueAt: day('05-21') },
  ];
  const { period, detailIds } = customerAnalytics(
    { customers: [...customers, late], events: [], tasks },
    may,
    now,
  );
  expect(period).toMatchObject({
    newCustomers: 5,
    newLeads: 2,
    importedCustomers: 1,
    historySyncCustomers: 1,
    unknownSourceCustomers: 1,
  });
  expect(detailIds.overdueIncompleteTasks).toEqual(['open']);
  expect(() => analysed([], { start: may.start, end: may.start })).toThrow('统计区间无效');
});

test('an amount shows as its currency is written', () => {
  expect([
    analyticsAmount(2500.5, 'JPY'),
    analyticsAmount(2500.5, 'USD'),
    analyticsAmount(null, 'USD'),
  ]).toEqual([...['2,501', '2,500.50', '—']]);
});
