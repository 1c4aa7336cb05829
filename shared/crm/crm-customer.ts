import { compareCodeUnits } from '../text.ts';
import type { AnalyticsInput, CustomerEvent, TimeRange } from './analytics.ts';
import {
  type CrmWorkItem,
  compareNumbers,
  dueTime,
  type Interaction,
  isSuggestion,
  type SalesProgress,
  type WaitingConversation,
  workInTab,
} from './crm-overview.ts';

/** One phone number, as one owner knows it from contacts of any account. */
export interface Customer {
  id: string;
  phoneE164: string;
  name: string;
  company: string;
  aliases: string[];
  firstSeenAt: string;
  lastSeenAt: string;
  createdSource: string;
  accountIds: string[];
  contactIds: string[];
}

/** Something to do for a customer, done or not. */
export interface CustomerTask {
  /** `taskId`, after "followup:" or "workflow:" for the two kinds that are no client task. */
  id: string;
  kind: 'client-task' | 'followup' | 'workflow';
  /** For the next step of a conversation the conversation's own id. */
  taskId: string;
  contactId: string;
  customerId: string | null;
  conversationId: string;
  text: string;
  done: boolean;
  dueAt: string | null;
}

/** All that is counted of an owner's customers. */
export interface CustomerFacts extends AnalyticsInput {
  customers: Customer[];
  events: CustomerEvent[];
  tasks: CustomerTask[];
}

export const customerViews = {
  all: '全部客户',
  waiting: '等我回复',
  today: '今天到期',
  overdue: '逾期',
  quotes: '已报价待答复',
  waiting_customer: '等待客户',
  contacted: '本周联系',
  unplanned: '未设下次行动',
} as const;

export type CustomerView = keyof typeof customerViews;

export interface CustomerWaiting extends WaitingConversation {
  customerId: string;
  sourceEventId: string;
}

/** A customer in the list. */
export interface CustomerRow {
  id: string;
  name: string;
  company: string;
  phone: string;
  aliases: string[];
  accountIds: string[];
  accounts: string[];
  contactIds: string[];
  /** The chats that write to the customer's number; one from a file doesn't, nor one with an earlier number. */
  conversationIds: string[];
  stage: string;
  salesProgress: SalesProgress;
  interaction: Interaction;
  lastAt: string | null;
  lastCustomerAt: string | null;
  lastOurAt: string | null;
  firstSeenAt: string;
  waitingConversations: CustomerWaiting[];
  blocker: string;
  nextAction: string;
  dueAt: string | null;
  contactedThisWeek: boolean;
  work: CrmWorkItem[];
}

export interface CustomerPage {
  items: CustomerRow[];
  total: number;
  page: number;
  pageSize: number;
  /** In the views of work: how much there is. */
  matchingWorkCount: number;
  updatedAt: string;
}

const workTabs = ['today', 'overdue', 'quotes', 'unplanned'] as const;

/** The work that a view is about, if it is about any. */
export function workTabOf(view: CustomerView): (typeof workTabs)[number] | undefined {
  return workTabs.find((tab) => tab === view);
}

/** The latest first, and one row for each phone number: equal names never join two customers. */
export function dedupeCustomerList(rows: readonly CustomerRow[]): CustomerRow[] {
  const byPhone = new Map<string, CustomerRow>();
  for (const row of rows.toSorted(latestFirst)) {
    const first = byPhone.get(row.phone);
    byPhone.set(row.phone, first ? joinRows(first, row) : row);
  }
  return [...byPhone.values()];
}

function joinRows(first: CustomerRow, later: CustomerRow): CustomerRow {
  const join = (key: 'accountIds' | 'accounts' | 'contactIds' | 'conversationIds') => [
    ...new Set([...first[key], ...later[key]]),
  ];
  const aliases = new Set([...first.aliases, ...later.aliases, later.name]);
  aliases.delete(first.name);
  const waiting = new Map(
    [...later.waitingConversations, ...first.waitingConversations].map((one) => [one.sourceEventId, one]),
  );
  return {
    ...first,
    lastCustomerAt: laterTime(first.lastCustomerAt, later.lastCustomerAt),
    lastOurAt: laterTime(first.lastOurAt, later.lastOurAt),
    waitingConversations: [...waiting.values()].sort(
      (a, b) => compareCodeUnits(b.at, a.at) || compareCodeUnits(a.sourceEventId, b.sourceEventId),
    ),
    accountIds: join('accountIds'),
    accounts: join('accounts'),
    contactIds: join('contactIds'),
    conversationIds: join('conversationIds'),
    aliases: [...aliases],
    work: [...new Map([...first.work, ...later.work].map((item) => [item.id, item])).values()],
    contactedThisWeek: first.contactedThisWeek || later.contactedThisWeek,
  };
}

function laterTime(a: string | null, b: string | null): string | null {
  return (a ?? '') > (b ?? '') ? a : b;
}

export function latestFirst(
  a: Pick<CustomerRow, 'id' | 'lastAt'>,
  b: Pick<CustomerRow, 'id' | 'lastAt'>,
): number {
  return compareCodeUnits(b.lastAt ?? '', a.lastAt ?? '') || compareCodeUnits(a.id, b.id);
}

export function customerInView(row: CustomerRow, view: CustomerView, now = Date.now()): boolean {
  const tab = workTabOf(view);
  if (tab) return row.work.some((item) => workInTab(item, tab, now));
  if (view === 'waiting') return row.waitingConversations.length > 0;
  if (view === 'contacted') return row.contactedThisWeek;
  return view === 'all' || (row.lastOurAt ?? '') > (row.lastCustomerAt ?? '');
}

/** What the view shows as the thing to do for this customer. */
export function customerViewAction(
  { work }: CustomerRow,
  view: CustomerView,
  now = Date.now(),
): CrmWorkItem | undefined {
  if (view === 'waiting' || view === 'waiting_customer') return undefined;
  const tab = workTabOf(view);
  const fitting = work.find((item) => (tab ? workInTab(item, tab, now) : item.kind !== 'unplanned'));
  return fitting ?? work[0];
}

export function sortCustomersByDue(
  rows: readonly CustomerRow[],
  view: CustomerView,
  now = Date.now(),
): CustomerRow[] {
  return rows
    .map((row) => {
      const action = customerViewAction(row, view, now);
      const due = action && isSuggestion(action) ? null : (action?.dueAt ?? row.dueAt);
      return { row, due: dueTime(due) };
    })
    .sort((a, b) => compareNumbers(a.due, b.due) || latestFirst(a.row, b.row))
    .map(({ row }) => row);
}

export function customerInRange({ lastAt, firstSeenAt }: CustomerRow, range?: TimeRange): boolean {
  if (!range) return true;
  const time = Date.parse(lastAt ?? firstSeenAt);
  return time >= Date.parse(range.start) && time < Date.parse(range.end);
}

/** By name, company or alias, or by the number however it is written. */
export function matchesCustomerSearch(row: CustomerRow, search: string): boolean {
  const wanted = search.trim().toLowerCase();
  const texts = [row.name, row.company, ...row.aliases];
  return (
    texts.some((text) => text.toLowerCase().includes(wanted)) ||
    plainNumber(row.phone).includes(plainNumber(wanted))
  );
}

const plainNumber = (text: string) => text.replace(/[\s\-‐‑–—()（）]/g, '');
