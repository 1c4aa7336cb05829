import {
  type AnalyticsInput,
  type CustomerAnalytics,
  type CustomerEvent,
  customerAnalytics,
  isBusinessFollowup,
  oldestFirst,
  type TimeRange,
} from '../../../shared/crm/analytics.ts';
import type { ActivityFigures, ActivityMetric, OverviewDetail } from '../../../shared/crm/crm-overview.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import type { ContactNotes } from '../../db/crm/customer-records.ts';
import type { OverviewContext } from './crm-overview-context.ts';
import type { OpenBook } from './customer-books.ts';

// The figures of the overview, and who stands behind each of them.

const sourceLabels = new Map([
  ['chat', '聊天'],
  ['manual', '手动添加'],
  ['import', '导入'],
  ['history_sync', '历史同步'],
]);

/** Customers with whom something happened in a period. */
export interface Active {
  context: OverviewContext;
  analytics: CustomerAnalytics;
}

export function activeIn({ customers }: OpenBook, range: TimeRange): Active[] {
  const isInRange = (time: string) => time >= range.start && time < range.end;
  const name = `${range.start} ${range.end}`;
  return customers.flatMap(
    (customer) =>
      customer.recall(name, () => {
        const { context, now } = customer;
        const { facts } = context;
        const isActive =
          facts.customers.some(({ firstSeenAt }) => isInRange(firstSeenAt)) ||
          facts.events.some(({ occurredAt }) => isInRange(occurredAt));
        return isActive ? { context, analytics: customerAnalytics(facts, range, now) } : undefined;
      }) ?? [],
  );
}

/** How many customers stand behind a figure of the period. */
export function activityCount(active: readonly Active[], metric: ActivityMetric): number {
  return sumOf(active, ({ analytics }) => analytics.detailIds[metric].length);
}

/** Where the new customers of the period came from. */
export function newCustomerSources(active: readonly Active[]): NonNullable<ActivityFigures['sources']> {
  const sum = (
    figure: 'newLeads' | 'importedCustomers' | 'historySyncCustomers' | 'unknownSourceCustomers',
  ) => sumOf(active, ({ analytics }) => analytics.period[figure]);
  return {
    leads: sum('newLeads'),
    imported: sum('importedCustomers'),
    history: sum('historySyncCustomers'),
    unknown: sum('unknownSourceCustomers'),
  };
}

const sumOf = <Item>(items: readonly Item[], amount: (item: Item) => number) =>
  items.reduce((sum, item) => sum + amount(item), 0);

export function activityDetails(active: readonly Active[], metric: ActivityMetric): OverviewDetail[] {
  if (metric === 'newCustomers') return newCustomers(active);
  return firstActive(active, metric).map(({ events, context, id }) => {
    const newest = events.at(-1);
    const evidence = {
      followedCustomers: `成功联系 / 人工记录 · ${events.length} 次`,
      repliedCustomers: '收到客户消息',
      quotedCustomers: '首次确认发送报价',
    }[metric];
    return {
      ...context.detail(id),
      ...(newest?.conversationId && {
        conversationId: newest.conversationId,
        accountId: newest.accountId,
        contactId: contactOf(context, newest.conversationId),
      }),
      evidence,
      at: newest?.occurredAt ?? null,
      quoteId: newest?.quoteId ?? null,
      quoteNumber: newest?.quoteNumber ?? null,
    };
  });
}

/** The customers behind a figure alone. */
export function customersBehind(
  active: readonly Active[],
  metric: 'followedCustomers' | 'repliedCustomers',
): OverviewDetail[] {
  return firstActive(active, metric).map(({ context, id }) => context.detail(id));
}

/** Those whose contact changed last come first. */
function newCustomers(active: readonly Active[]): OverviewDetail[] {
  const found = active.flatMap(({ context, analytics }) =>
    analytics.detailIds.newCustomers.flatMap((id) => {
      const contact = [...context.contacts.values()].find(({ customerId }) => customerId === id);
      const at = context.facts.customers.find((customer) => customer.id === id)?.firstSeenAt ?? null;
      const detail = context.detail(id);
      const evidence = `首次出现 · ${sourceLabels.get(detail.source ?? '') ?? '来源未知'}`;
      return contact ? { contact, detail: { ...detail, at, evidence } } : [];
    }),
  );
  return found.sort((a, b) => changedLastFirst(a.contact, b.contact)).map(({ detail }) => detail);
}

type EventMetric = Exclude<ActivityMetric, 'newCustomers'>;

/** The customers behind a figure with the events that count, in the order in which it happened with them first. */
function firstActive(active: readonly Active[], metric: EventMetric) {
  return active
    .flatMap(({ context, analytics }) => {
      const ids = analytics.detailIds[metric];
      if (ids.length === 0) return [];
      const counted = countedEvents(context.facts.events, analytics, metric);
      return ids.map((id) => ({
        id,
        context,
        events: counted.filter(({ customerId }) => customerId === id),
      }));
    })
    .sort((a, b) => oldestFirst(a.events[0] as CustomerEvent, b.events[0] as CustomerEvent));
}

/** The events behind a figure, the oldest first. */
function countedEvents(
  events: readonly CustomerEvent[],
  { range, firstQuoteEventIds }: CustomerAnalytics,
  metric: EventMetric,
): CustomerEvent[] {
  const counts = {
    followedCustomers: isBusinessFollowup,
    repliedCustomers: ({ kind }: CustomerEvent) => kind === 'message_in',
    quotedCustomers: ({ id }: CustomerEvent) => firstQuoteEventIds.includes(id),
  }[metric];
  return events.filter(
    (event) => event.occurredAt >= range.start && event.occurredAt < range.end && counts(event),
  );
}

const contactOf = ({ conversations }: OverviewContext, conversationId: string | null) =>
  conversations.find(({ id }) => id === conversationId)?.contactId ?? null;

/** Whoever waits for an answer, the longest first, with the conversations in which they do. */
export function waitingDetails({ customers }: OpenBook): OverviewDetail[] {
  return customers
    .flatMap(({ context }) => waitingOf(context))
    .sort((a, b) => compareCodeUnits(a.at ?? '', b.at ?? '') || compareCodeUnits(a.id, b.id));
}

function waitingOf({ waiting, detail }: OverviewContext): OverviewDetail[] {
  const chatsOf = Map.groupBy(waiting, ({ customerId }) => customerId);
  return Array.from(chatsOf, ([id, waitingConversations]) => {
    const customer = detail(id);
    const { accountId, conversationId, contactId, at } = waitingConversations[0] ?? customer;
    const names = [...new Set(waitingConversations.map(({ accountName }) => accountName))].join('、');
    const evidence = `${waitingConversations.length} 段会话待回复 · ${names} · 最后有效消息来自客户`;
    return { ...customer, accountId, conversationId, contactId, at, waitingConversations, evidence };
  });
}

const isMessage = ({ kind }: CustomerEvent) => kind === 'message_in' || kind === 'message_out';
const chatKey = ({
  customerId,
  accountId,
  conversationId,
}: Pick<CustomerEvent, 'customerId' | 'accountId' | 'conversationId'>) =>
  [customerId, accountId, conversationId].join();

/** Of the messages before that time only the last that each side of a conversation wrote. */
function eventsSince(events: readonly CustomerEvent[], since: string): CustomerEvent[] {
  const isBefore = (event: CustomerEvent) => isMessage(event) && event.occurredAt < since;
  const last = new Map<string, string>();
  for (const event of events) if (isBefore(event)) last.set(event.kind + chatKey(event), event.occurredAt);
  return events.filter(
    (event) => !isBefore(event) || event.occurredAt === last.get(event.kind + chatKey(event)),
  );
}

/** All that is counted of the customers, from that time on. */
export function factsSince({ customers }: OpenBook, since: string): AnalyticsInput {
  const facts = customers.map(({ records }) => records.facts);
  const contacts = customers.flatMap(({ records }) => records.contacts).sort(changedLastFirst);
  const order = new Map(contacts.toReversed().map(({ customerId }, index) => [customerId, -index]));
  return {
    customers: facts
      .flatMap((of) => of.customers)
      .sort((a, b) => (order.get(a.id) ?? 0) - (order.get(b.id) ?? 0)),
    events: facts.flatMap(({ events }) => eventsSince(events, since)),
    tasks: facts.flatMap(({ tasks }) => tasks),
  };
}

function changedLastFirst(a: ContactNotes, b: ContactNotes): number {
  return compareCodeUnits(b.updatedAt, a.updatedAt) || compareCodeUnits(a.id, b.id);
}
