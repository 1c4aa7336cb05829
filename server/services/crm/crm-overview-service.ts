import { shanghaiPeriod, type TimeRange } from '../../../shared/crm/analytics.ts';
import {
  type ActivityFigures,
  type ActivityMetric,
  activityChange,
  type CrmWorkItem,
  type CrmWorkList,
  type CrmWorkPage,
  type CurrentMetric,
  type OverviewActivity,
  type OverviewCurrent,
  type OverviewPeriod,
  type OverviewTrend,
  previousOverviewRange,
  type StageCount,
  type StagedCustomer,
  sortOverviewWork,
  type TrendFigures,
  type WorkTab,
  workInTab,
} from '../../../shared/crm/crm-overview.ts';
import { csvDocument } from '../../../shared/csv.ts';
import { customerSales } from '../../db/crm/customer-sales-repository.ts';
import {
  type Active,
  activeIn,
  activityCount,
  activityDetails,
  customersBehind,
  newCustomerSources,
  waitingDetails,
} from './crm-figures.ts';
import { countStages } from './crm-stage-groups.ts';
import { workList, workOf } from './crm-work-list.ts';
import type { CustomerScope } from './customer-book.ts';
import { type BooksNeeds, CustomerBooks, type OpenBook } from './customer-books.ts';

interface ActivityRequest {
  metric: ActivityMetric;
  range: TimeRange;
  period: OverviewPeriod;
}

type TrendReading<Customers> = (
  active: readonly Active[],
  metric: 'followedCustomers' | 'repliedCustomers',
) => Customers;

const WEEK_MS = 7 * 86_400_000;

/** The figures of the overview and the lists behind them. */
export class CrmOverviewService {
  readonly #needs: BooksNeeds;
  readonly #books: CustomerBooks;

  constructor(needs: BooksNeeds) {
    this.#needs = needs;
    this.#books = new CustomerBooks(needs);
  }

  /** All customers as they are now, with the messages of some weeks, or of more. */
  open(scope: CustomerScope, since?: string): Promise<OpenBook> {
    return this.#books.open(scope, since);
  }

  /** What happened in a period, beside the period before it. */
  async activityFigures(scope: CustomerScope, request: ActivityRequest): Promise<ActivityFigures> {
    const previousRange = previousOverviewRange(request.range, request.period);
    return figuresOf(await this.open(scope, previousRange.start), request, previousRange);
  }

  /** With the customers behind it. */
  async activity(scope: CustomerScope, request: ActivityRequest): Promise<OverviewActivity> {
    const { metric, range, period } = request;
    const previousRange = previousOverviewRange(range, period);
    const book = await this.open(scope, previousRange.start);
    return {
      ...figuresOf(book, request, previousRange),
      details: activityDetails(activeIn(book, range), metric),
      previousDetails: activityDetails(activeIn(book, previousRange), metric),
    };
  }

  async current(scope: CustomerScope, metric: CurrentMetric): Promise<OverviewCurrent> {
    const book = await this.open(scope);
    const { now } = book;
    const details = metric === 'waitingForMeCustomers' ? waitingDetails(book) : this.workIn(book, 'overdue');
    return { metric, count: details.length, updatedAt: new Date(now).toISOString(), details };
  }

  async work(scope: CustomerScope): Promise<CrmWorkList> {
    return this.workOf(await this.open(scope));
  }

  /** Everything that is to do, and the stage of each customer. */
  workOf({ customers, now }: OpenBook): CrmWorkList {
    return workList(customers.map(workOf), now);
  }

  /** The most urgent rows of a tab. */
  async workPage(scope: CustomerScope, tab: WorkTab, first = Number.POSITIVE_INFINITY): Promise<CrmWorkPage> {
    const book = await this.open(scope);
    const rows = this.workIn(book, tab);
    return { updatedAt: new Date(book.now).toISOString(), rows: rows.slice(0, first), total: rows.length };
  }

  workIn({ customers, now }: OpenBook, tab: WorkTab): CrmWorkItem[] {
    const rows = customers.flatMap((customer) => workOf(customer).rows);
    return sortOverviewWork(rows.filter((row) => workInTab(row, tab, now)));
  }

  async stages(scope: CustomerScope): Promise<StageCount[]> {
    const { customers } = await this.open(scope);
    return countStages(customers.map(workOf));
  }

  async customersIn(scope: CustomerScope, stage: string): Promise<StagedCustomer[]> {
    const { stages } = await this.work(scope);
    return stages.find((group) => group.stage === stage)?.customers ?? [];
  }

  /** The current week and the seven before it. */
  async trend(scope: CustomerScope): Promise<OverviewTrend> {
    return this.#trend(scope, customersBehind);
  }

  async trendFigures(scope: CustomerScope): Promise<TrendFigures> {
    return this.#trend(scope, activityCount);
  }

  async #trend<Customers>(scope: CustomerScope, customersOf: TrendReading<Customers>) {
    const book = await this.open(scope);
    const monday = Date.parse(shanghaiPeriod('week', book.now).start);
    const weeks = [7, 6, 5, 4, 3, 2, 1, 0].map((weeksAgo) => {
      const range = shanghaiPeriod('week', monday - weeksAgo * WEEK_MS);
      const active = activeIn(book, range);
      return {
        range,
        followed: customersOf(active, 'followedCustomers'),
        replied: customersOf(active, 'repliedCustomers'),
      };
    });
    return { updatedAt: new Date(book.now).toISOString(), weeks };
  }

  /** The deals that were won, as a person noted them. */
  async salesCsv({ owner, accountId }: CustomerScope, range: TimeRange): Promise<string> {
    const records = await customerSales.latestSales(this.#needs.database, owner, { accountId });
    const [start, end] = [Date.parse(range.start), Date.parse(range.end)];
    const won = records.filter(({ kind, current }) => {
      const time = Date.parse(current.occurredAt);
      const isWon = kind === 'outcome' && current.action !== 'retract' && current.outcome === 'won';
      return isWon && time >= start && time < end;
    });
    return csvDocument([
      salesHeader,
      ...won.map(({ id, customerId, accountId: account, conversationId, quoteId, version, current }) => [
        ...[id, customerId, account, conversationId, quoteId, version],
        ...[current.occurredAt, current.currency, current.amount, current.note],
      ]),
    ]);
  }
}

function figuresOf(
  book: OpenBook,
  { metric, range }: ActivityRequest,
  previousRange: TimeRange,
): ActivityFigures {
  const active = activeIn(book, range);
  const count = activityCount(active, metric);
  const previous = activityCount(activeIn(book, previousRange), metric);
  return {
    metric,
    count,
    previous,
    range,
    previousRange,
    change: activityChange(count, previous),
    updatedAt: new Date(book.now).toISOString(),
    ...(metric === 'newCustomers' && { sources: newCustomerSources(active) }),
  };
}

const salesHeader = [
  '销售记录ID',
  '客户ID',
  '账号ID',
  '会话ID',
  '报价ID',
  '最新版本',
  '发生时间',
  '币种',
  '人工成交金额（非实收；空白为未知）',
  '说明',
];
