import { earliestInstant } from '../calendar-day.ts';
import type { conversationInteraction } from '../conversations/conversation-workflow.ts';
import type { resolveSalesStage } from '../conversations/sales-stage.ts';
import { DomainError } from '../domain-error.ts';
import { compareCodeUnits } from '../text.ts';
import { checkedRange, shanghaiPeriod, type TimeRange } from './analytics.ts';

// The figures of the overview, and the list of what is to do. Days and weeks are those of UTC+8.

export const activityMetrics = [
  'newCustomers',
  'followedCustomers',
  'repliedCustomers',
  'quotedCustomers',
] as const;
export const currentMetrics = ['overdueIncompleteTasks', 'waitingForMeCustomers'] as const;

export type ActivityMetric = (typeof activityMetrics)[number];
export type CurrentMetric = (typeof currentMetrics)[number];

export const metricLabels: Readonly<Record<ActivityMetric | CurrentMetric, string>> = {
  newCustomers: '新增客户',
  followedCustomers: '已跟进客户',
  repliedCustomers: '客户有回复',
  quotedCustomers: '已发报价',
  overdueIncompleteTasks: '逾期未完成',
  waitingForMeCustomers: '客户等我回复',
};

export const overviewPeriods = ['week', 'month', 'custom'] as const;
export type OverviewPeriod = (typeof overviewPeriods)[number];

export type SalesProgress = ReturnType<typeof resolveSalesStage>;
export type Interaction = ReturnType<typeof conversationInteraction>;

/** A conversation in which the customer waits for an answer. */
export interface WaitingConversation {
  accountId: string;
  accountName: string;
  conversationId: string | null;
  contactId: string | null;
  at: string;
}

/** A customer behind one of the figures, and why. */
export interface OverviewDetail {
  /** The customer's. */
  id: string;
  contactId: string | null;
  name: string;
  phone: string;
  /** The names of the accounts. */
  accounts: string;
  accountId: string;
  conversationId: string | null;
  evidence: string;
  at: string | null;
  source: string | null;
  quoteId?: string | null;
  quoteNumber?: string | null;
  waitingConversations?: WaitingConversation[];
}

/** Something to do, or a conversation for which nothing is planned. */
export interface CrmWorkItem {
  id: string;
  kind: 'client-task' | 'workflow' | 'followup' | 'quote' | 'unplanned';
  /** Of a next step the conversation's id, of a suggestion its own. */
  taskId: string | null;
  contactId: string;
  customerId: string | null;
  name: string;
  phone: string;
  accounts: string;
  accountId: string;
  conversationId: string | null;
  stage: string;
  salesProgress: SalesProgress;
  interaction: Interaction;
  lastAt: string | null;
  blocker: string;
  nextAction: string;
  dueAt: string | null;
  at: string | null;
  evidence: string;
  /** Tasks only: whether a person set or confirmed it as it stands. */
  verification?: 'confirmed' | 'unverified';
  owner?: string;
  timeZone?: string;
  quoteId?: string;
  quoteNumber?: string;
  /** The customer wants the quotation changed. */
  needsRevision?: boolean;
}

/** Some come from a contact alone and have no conversation behind them. */
export type StagedCustomer =
  CrmWorkItem | (OverviewDetail & { salesProgress: SalesProgress; interaction: Interaction });

export interface CrmWorkList {
  updatedAt: string;
  rows: CrmWorkItem[];
  contactStages: { contactId: string; salesProgress: SalesProgress; interaction: Interaction }[];
  stages: { stage: string; customers: StagedCustomer[] }[];
}

/** Some of the work list. */
export interface CrmWorkPage {
  updatedAt: string;
  rows: CrmWorkItem[];
  total: number;
}

export interface StageCount {
  stage: string;
  count: number;
}

export interface ActivityFigures {
  metric: ActivityMetric;
  count: number;
  previous: number;
  change: number | null;
  range: TimeRange;
  previousRange: TimeRange;
  updatedAt: string;
  /** Where new customers came from. */
  sources?: { leads: number; imported: number; history: number; unknown: number };
}

export interface OverviewActivity extends ActivityFigures {
  details: OverviewDetail[];
  previousDetails: OverviewDetail[];
}

export interface CurrentFigure {
  metric: CurrentMetric;
  count: number;
  updatedAt: string;
}

export interface OverviewCurrent extends CurrentFigure {
  details: (OverviewDetail | CrmWorkItem)[];
}

/** A week's customers, or how many there are. */
interface TrendWeek<Customers> {
  range: TimeRange;
  followed: Customers;
  replied: Customers;
}

export interface OverviewTrend {
  updatedAt: string;
  /** The oldest first. */
  weeks: TrendWeek<OverviewDetail[]>[];
}

export interface TrendFigures {
  updatedAt: string;
  weeks: TrendWeek<number>[];
}

/** "due" is what is due today, and all that is overdue. */
export const workTabs = ['all', 'quotes', 'unplanned', 'overdue', 'today', 'due', 'week'] as const;
export type WorkTab = (typeof workTabs)[number];

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

export function shanghaiDate(instant: string | number): string {
  return new Date(new Date(instant).getTime() + 8 * HOUR_MS).toISOString().slice(0, 10);
}

/** From the first to the last day, both included. */
export function customOverviewRange(start: string, end: string): TimeRange {
  const [from, to] = [start, end].map((day) => {
    // While a year is typed, the field gives the years 2, 20 and 202.
    const midnight = /^[1-9]\d{3}-\d{2}-\d{2}$/.test(day) ? Date.parse(`${day}T00:00:00+08:00`) : Number.NaN;
    if (Number.isNaN(midnight) || shanghaiDate(midnight) !== day) {
      throw new DomainError('ANALYTICS_RANGE', 400, '请选择有效日期');
    }
    return midnight;
  }) as [number, number];
  if (from > to) throw new DomainError('ANALYTICS_RANGE', 400, '结束日期不能早于开始日期');
  return { start: new Date(from).toISOString(), end: new Date(to + DAY_MS).toISOString() };
}

/** The month before, or as long a time as the range, if there was as much before it. */
export function previousOverviewRange(range: TimeRange, period: OverviewPeriod): TimeRange {
  const { start, end } = checkedRange(range);
  const from = Date.parse(start);
  if (period === 'month') return shanghaiPeriod('month', from - 1);
  const before = Math.max(2 * from - Date.parse(end), Date.parse(earliestInstant));
  return { start: new Date(before).toISOString(), end: start };
}

/** In percent; nothing can be said after a period without any. */
export function activityChange(current: number, previous: number): number | null {
  return previous > 0 ? ((current - previous) / previous) * 100 : null;
}

type DueWork = Pick<CrmWorkItem, 'id' | 'kind' | 'dueAt' | 'verification'>;

export function workInTab({ kind, dueAt, verification }: DueWork, tab: WorkTab, now = Date.now()): boolean {
  if (tab === 'all') return true;
  if (tab === 'quotes') return kind === 'quote';
  if (tab === 'unplanned') return kind === 'unplanned';
  if (dueAt === null) return false;
  if (tab === 'week') return isWithin(dueAt, shanghaiPeriod('week', now));
  if (kind === 'quote' || verification === 'unverified') return false;
  const isOverdue = Date.parse(dueAt) < now;
  if (tab === 'overdue' || (tab === 'due' && isOverdue)) return isOverdue;
  return isWithin(dueAt, shanghaiPeriod('day', now));
}

/** What was only suggested, and nobody has taken up: it is neither due nor overdue. */
export function isSuggestion({ kind, verification }: Pick<CrmWorkItem, 'kind' | 'verification'>): boolean {
  return kind === 'followup' && verification === 'unverified';
}

/** By due time: what is overdue comes first. Suggestions follow what was planned, and chats without any plan end it. */
export function sortOverviewWork<Row extends DueWork>(rows: readonly Row[]): Row[] {
  // Each time is read once, not at every comparison.
  return rows
    .map((row) => ({ row, rank: rankOf(row), due: dueTime(row.dueAt) }))
    .sort((a, b) => a.rank - b.rank || compareNumbers(a.due, b.due) || compareCodeUnits(a.row.id, b.row.id))
    .map(({ row }) => row);
}

/** None is later than any. */
export const dueTime = (dueAt: string | null) => (dueAt === null ? Infinity : Date.parse(dueAt));

/** Also two that have no end. */
export const compareNumbers = (a: number, b: number) => (a < b ? -1 : Number(a > b));

function rankOf(work: DueWork): number {
  if (work.kind === 'unplanned') return 2;
  return isSuggestion(work) ? 1 : 0;
}

function isWithin(time: string, { start, end }: TimeRange): boolean {
  const instant = Date.parse(time);
  return instant >= Date.parse(start) && instant < Date.parse(end);
}
