import { DomainError } from '../domain-error.ts';
import { formatGrouped, sumAmounts } from '../rounding.ts';
import { compareCodeUnits } from '../text.ts';

// What is counted of customers: within a period, and as it stands now. Days, weeks and months are those of UTC+8.

/** What a person notes, since no chat shows it. */
export const manualKinds = ['manual_note', 'call', 'meeting'] as const;

export const followupKinds = [
  'message_out',
  'message_in',
  'quote_sent',
  'task_done',
  'task_rescheduled',
  ...manualKinds,
] as const;

export type FollowupKind = (typeof followupKinds)[number];

/** Something that happened with a customer. Its times are UTC texts, so they compare as texts. */
export interface CustomerEvent {
  id: string;
  customerId: string;
  accountId: string;
  conversationId: string | null;
  kind: FollowupKind;
  source: 'system' | 'manual';
  result: string | null;
  occurredAt: string;
  createdAt: string;
  quoteId: string | null;
  /** This and the next four are the document's, where one was sent. */
  quoteNumber: string | null;
  /** All revisions of a quotation have one root. */
  quoteRootId: string | null;
  documentType: string | null;
  currency: string | null;
  amount: number | null;
}

type CountedEvent = Omit<CustomerEvent, 'result'>;

export interface AnalyticsInput {
  customers: readonly { id: string; firstSeenAt: string; createdSource: string | null }[];
  events: readonly CountedEvent[];
  tasks: readonly { id: string; done: boolean; dueAt: string | null }[];
}

/** From the start on, and before the end. */
export interface TimeRange {
  start: string;
  end: string;
}

export type PeriodKind = 'day' | 'week' | 'month';

export type CustomerAnalytics = ReturnType<typeof customerAnalytics>;

const unknownCurrency = '未知币种';
const HOUR_MS = 3_600_000;
const OFFSET_MS = 8 * HOUR_MS;

/** Whether it was contact with the customer. To finish or move a task is none. */
export function isBusinessFollowup({ kind, source }: Pick<CustomerEvent, 'kind' | 'source'>): boolean {
  return kind === 'message_out' || (source === 'manual' && manualKinds.some((noted) => noted === kind));
}

/** The day, the week from Monday on, or the month around a time. */
export function shanghaiPeriod(kind: PeriodKind, time: Date | string | number = Date.now()): TimeRange {
  const local = new Date(new Date(time).getTime() + OFFSET_MS);
  const [year, month, day] = [local.getUTCFullYear(), local.getUTCMonth(), local.getUTCDate()];
  const monday = day - ((local.getUTCDay() + 6) % 7);
  const bounds = {
    day: [Date.UTC(year, month, day), Date.UTC(year, month, day + 1)],
    week: [Date.UTC(year, month, monday), Date.UTC(year, month, monday + 7)],
    month: [Date.UTC(year, month, 1), Date.UTC(year, month + 1, 1)],
  }[kind];
  const [start = 0, end = 0] = bounds.map((bound) => bound - OFFSET_MS);
  return { start: new Date(start).toISOString(), end: new Date(end).toISOString() };
}

export function oldestFirst(a: CountedEvent, b: CountedEvent): number {
  return (
    compareCodeUnits(a.occurredAt, b.occurredAt) ||
    compareCodeUnits(a.createdAt, b.createdAt) ||
    compareCodeUnits(a.id, b.id)
  );
}

/** The range in UTC, or a refusal. */
export function checkedRange({ start, end }: TimeRange): TimeRange {
  const [from, to] = [Date.parse(start), Date.parse(end)];
  if (!(from < to)) throw new DomainError('ANALYTICS_RANGE', 400, '统计区间无效');
  return { start: new Date(from).toISOString(), end: new Date(to).toISOString() };
}

/**
 * What happened in the range, whatever the time is now, and what waits now, whatever the range is. `overdueIncompleteTasks`
 * counts every open task that is due; the overview counts only those that a person confirmed.
 */
export function customerAnalytics(input: AnalyticsInput, range: TimeRange, now = Date.now()) {
  const { start, end } = checkedRange(range);
  const isInRange = (time: string) => time >= start && time < end;
  const asOf = new Date(now).toISOString();

  const newCustomers = unique(input.customers).filter(({ firstSeenAt }) => isInRange(firstSeenAt));
  const from = (...sources: (string | null)[]) =>
    newCustomers.filter(({ createdSource }) => sources.includes(createdSource)).length;
  const events = unique(input.events).sort(oldestFirst);
  const inRange = events.filter(({ occurredAt }) => isInRange(occurredAt));
  const quotes = countQuotes(events, isInRange);
  const waiting = newestMessages(events, asOf).filter(({ kind }) => kind === 'message_in');
  const overdue = unique(input.tasks).filter(({ done, dueAt }) => !done && dueAt !== null && dueAt < asOf);

  const detailIds = {
    newCustomers: newCustomers.map(({ id }) => id),
    followedCustomers: customersOf(inRange.filter(isBusinessFollowup)),
    repliedCustomers: customersOf(inRange.filter(({ kind }) => kind === 'message_in')),
    quotedCustomers: customersOf(quotes.first),
    overdueIncompleteTasks: overdue.map(({ id }) => id),
    waitingForMeCustomers: customersOf(waiting),
  };
  return {
    detailIds,
    /** The newest message of each conversation in which the customer waits. */
    waitingForMeConversations: waiting,
    firstQuoteEventIds: quotes.first.map(({ id }) => id),
    timezone: 'Asia/Shanghai' as const,
    range,
    period: {
      newCustomers: newCustomers.length,
      newLeads: from('chat', 'manual'),
      importedCustomers: from('import'),
      historySyncCustomers: from('history_sync'),
      unknownSourceCustomers: from(null),
      followedCustomers: detailIds.followedCustomers.length,
      repliedCustomers: detailIds.repliedCustomers.length,
      quotedCustomers: detailIds.quotedCustomers.length,
      firstQuotations: quotes.first.length,
      quotationRevisions: quotes.revisions,
      quotationResends: quotes.resends,
      amountsByCurrency: amountsByCurrency(quotes.first),
    },
    current: {
      asOf,
      overdueIncompleteTasks: overdue.length,
      waitingForMeCustomers: detailIds.waitingForMeCustomers.length,
    },
  };
}

/** A sum as the page shows it. */
export function analyticsAmount(amount: number | string | null, currency: string | null): string {
  if (amount === null || !Number.isFinite(Number(amount))) return '—';
  return formatGrouped(amount as number | `${number}`, currency === 'JPY' ? 0 : 2);
}

/** By currency, those without one last. An amount that is not known leaves its whole sum unknown. */
export function amountsByCurrency(quotes: readonly { currency: string | null; amount: number | null }[]) {
  const groups = Map.groupBy(quotes, ({ currency }) => currency || unknownCurrency);
  return Array.from(groups, ([currency, items]) => ({
    currency,
    amount: currency === unknownCurrency ? null : sumAmounts(items.map(({ amount }) => amount)),
  })).sort((a, b) => compareCodeUnits(a.currency, b.currency));
}

/** A quotation counts once, with its first send; what was sent before the range is known there. */
function countQuotes(events: readonly CountedEvent[], isInRange: (time: string) => boolean) {
  const [families, documents] = [new Set<string>(), new Set<string>()];
  const counted = { first: [] as CountedEvent[], revisions: 0, resends: 0 };
  for (const event of events) {
    const { kind, documentType, quoteId, quoteRootId } = event;
    if (kind !== 'quote_sent' || documentType !== 'QUOTATION' || !quoteId) continue;
    const family = quoteRootId ?? quoteId;
    const [isResend, isRevision] = [documents.has(quoteId), families.has(family)];
    documents.add(quoteId);
    families.add(family);
    if (!isInRange(event.occurredAt)) continue;
    if (isResend) counted.resends++;
    else if (isRevision) counted.revisions++;
    else counted.first.push(event);
  }
  return counted;
}

/** Of each conversation, up to now. */
function newestMessages(events: readonly CountedEvent[], asOf: string): CountedEvent[] {
  const newest = new Map<string, CountedEvent>();
  for (const event of events) {
    const isMessage = event.kind === 'message_in' || event.kind === 'message_out';
    if (!isMessage || event.occurredAt > asOf) continue;
    newest.set([event.customerId, event.accountId, event.conversationId].join(), event);
  }
  return [...newest.values()];
}

function customersOf(events: readonly CountedEvent[]): string[] {
  return [...new Set(events.map(({ customerId }) => customerId))];
}

function unique<Item extends { id: string }>(items: readonly Item[]): Item[] {
  return [...new Map(items.map((item) => [item.id, item])).values()];
}
