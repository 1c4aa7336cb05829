import {
  type CustomerAnalytics,
  type CustomerEvent,
  customerAnalytics,
  isBusinessFollowup,
  shanghaiPeriod,
  type TimeRange,
} from '../../../shared/crm/analytics.ts';
import { csvDocument } from '../../../shared/crm/crm-export.ts';
import {
  type ActivityMetric,
  activityChange,
  type CrmWorkList,
  type CurrentMetric,
  type OverviewActivity,
  type OverviewCurrent,
  type OverviewDetail,
  type OverviewPeriod,
  type OverviewTrend,
  previousOverviewRange,
} from '../../../shared/crm/crm-overview.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { customerSales } from '../../db/crm/customer-sales-repository.ts';
import { overviewRows } from '../../db/crm/overview-rows.ts';
import { SharedLoad } from '../shared-load.ts';
import {
  loadOverviewContext,
  type OverviewContext,
  type OverviewNeeds,
  type OverviewScope,
} from './crm-overview-context.ts';
import { projectWorkList } from './crm-work-list.ts';

const WEEK_MS = 7 * 86_400_000;

const sourceLabels = new Map([
  ['chat', '聊天'],
  ['manual', '手动添加'],
  ['import', '导入'],
  ['history_sync', '历史同步'],
]);

/** The figures of the overview and the lists behind them, worked out anew for all who ask at the same time. */
export class CrmOverviewService {
  readonly #needs: OverviewNeeds & { now: () => number };
  /** By owner and account. */
  readonly #contexts = new Map<string, SharedLoad<string, OverviewContext>>();
  readonly #workLists = new WeakMap<OverviewContext, Promise<CrmWorkList>>();

  constructor(needs: OverviewNeeds & { now: () => number }) {
    this.#needs = needs;
  }

  /** With the messages of this week, unless more are to be counted. */
  context(scope: OverviewScope, since?: string): Promise<OverviewContext> {
    const key = JSON.stringify([scope.owner, scope.accountId]);
    let contexts = this.#contexts.get(key);
    if (!contexts) {
      contexts = new SharedLoad((times) => this.#load(scope, times));
      this.#contexts.set(key, contexts);
    }
    return contexts.ask(since ?? shanghaiPeriod('week', this.#needs.now()).start);
  }

  /** Further messages change no figure: each counts those of its own time only. */
  #load(scope: OverviewScope, times: readonly string[]): Promise<OverviewContext> {
    const since = new Date(Math.min(...times.map((time) => Date.parse(time)))).toISOString();
    return loadOverviewContext(this.#needs, scope, { since, now: this.#needs.now() });
  }

  async activity(
    scope: OverviewScope,
    { metric, range, period }: { metric: ActivityMetric; range: TimeRange; period: OverviewPeriod },
  ): Promise<OverviewActivity> {
    const previousRange = previousOverviewRange(range, period);
    const context = await this.context(scope, previousRange.start);
    const now = this.#needs.now();
    const current = customerAnalytics(context.facts, range, now);
    const details = activityDetails(context, current, metric);
    const previousDetails = activityDetails(
      context,
      customerAnalytics(context.facts, previousRange, now),
      metric,
    );
    const { newLeads, importedCustomers, historySyncCustomers, unknownSourceCustomers } = current.period;
    return {
      metric,
      count: details.length,
      details,
      previousDetails,
      previous: previousDetails.length,
      change: activityChange(details.length, previousDetails.length),
      range,
      previousRange,
      updatedAt: new Date(now).toISOString(),
      ...(metric === 'newCustomers' && {
        sources: {
          leads: newLeads,
          imported: importedCustomers,
          history: historySyncCustomers,
          unknown: unknownSourceCustomers,
        },
      }),
    };
  }

  async current(scope: OverviewScope, metric: CurrentMetric): Promise<OverviewCurrent> {
    const context = await this.context(scope);
    const now = this.#needs.now();
    const details =
      metric === 'waitingForMeCustomers'
        ? waitingDetails(context, customerAnalytics(context.facts, shanghaiPeriod('week', now), now))
        : (await this.workOf(context)).rows.filter(
            ({ kind, verification, dueAt }) =>
              kind !== 'quote' && verification === 'confirmed' && dueAt !== null && Date.parse(dueAt) < now,
          );
    return { metric, count: details.length, updatedAt: new Date(now).toISOString(), details };
  }

  async work(scope: OverviewScope): Promise<CrmWorkList> {
    return this.workOf(await this.context(scope));
  }

  /** The same for a caller who has the context already. */
  workOf(context: OverviewContext): Promise<CrmWorkList> {
    const known = this.#workLists.get(context) ?? this.#projectWork(context);
    this.#workLists.set(context, known);
    return known;
  }

  async #projectWork(context: OverviewContext): Promise<CrmWorkList> {
    const { owner, accountId } = context;
    const store = bindStores(this.#needs.database, overviewRows, customerSales);
    const records = {
      messages: await store.readTellingMessages(owner, accountId),
      quotations: await store.readSentQuotations(owner, accountId),
      sales: await store.latestSales(owner, { accountId }),
    };
    return projectWorkList(context, records, this.#needs.now());
  }

  /** The current week and the seven before it. */
  async trend(scope: OverviewScope): Promise<OverviewTrend> {
    const now = this.#needs.now();
    const monday = Date.parse(shanghaiPeriod('week', now).start);
    const { facts, detail } = await this.context(scope, new Date(monday - 7 * WEEK_MS).toISOString());
    const weeks = [7, 6, 5, 4, 3, 2, 1, 0].map((weeksAgo) => {
      const range = shanghaiPeriod('week', monday - weeksAgo * WEEK_MS);
      const events = facts.events.filter(
        ({ occurredAt }) => occurredAt >= range.start && occurredAt < range.end,
      );
      const { detailIds } = customerAnalytics({ customers: [], events, tasks: [] }, range, now);
      return {
        range,
        followed: detailIds.followedCustomers.map(detail),
        replied: detailIds.repliedCustomers.map(detail),
      };
    });
    return { updatedAt: new Date(now).toISOString(), weeks };
  }

  /** The deals that were won, as a person noted them. */
  async salesCsv({ owner, accountId }: OverviewScope, range: TimeRange): Promise<string> {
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

function activityDetails(
  { facts, conversations, detail }: OverviewContext,
  analytics: CustomerAnalytics,
  metric: ActivityMetric,
): OverviewDetail[] {
  const ids = analytics.detailIds[metric];
  if (metric === 'newCustomers') {
    const firstSeen = new Map(facts.customers.map(({ id, firstSeenAt }) => [id, firstSeenAt]));
    return ids.map((id) => {
      const customer = detail(id);
      const source = sourceLabels.get(customer.source ?? '') ?? '来源未知';
      return { ...customer, at: firstSeen.get(id) ?? null, evidence: `首次出现 · ${source}` };
    });
  }
  const counted = Map.groupBy(countedEvents(facts.events, analytics, metric), ({ customerId }) => customerId);
  const contactOf = new Map(conversations.map(({ id, contactId }) => [id, contactId]));
  return ids.map((id) => {
    const events = counted.get(id) ?? [];
    const newest = events.at(-1);
    const evidence = {
      followedCustomers: `成功联系 / 人工记录 · ${events.length} 次`,
      repliedCustomers: '收到客户消息',
      quotedCustomers: '首次确认发送报价',
    }[metric];
    return {
      ...detail(id),
      ...(newest?.conversationId && {
        conversationId: newest.conversationId,
        accountId: newest.accountId,
        contactId: contactOf.get(newest.conversationId) ?? null,
      }),
      evidence,
      at: newest?.occurredAt ?? null,
      quoteId: newest?.quoteId ?? null,
      quoteNumber: newest?.quoteNumber ?? null,
    };
  });
}

/** The events behind a figure, the oldest first. */
function countedEvents(
  events: readonly CustomerEvent[],
  { range, firstQuoteEventIds }: CustomerAnalytics,
  metric: Exclude<ActivityMetric, 'newCustomers'>,
): CustomerEvent[] {
  const [start, end] = [Date.parse(range.start), Date.parse(range.end)];
  const firstQuotes = new Set(firstQuoteEventIds);
  const counts = {
    followedCustomers: isBusinessFollowup,
    repliedCustomers: ({ kind }: CustomerEvent) => kind === 'message_in',
    quotedCustomers: ({ id }: CustomerEvent) => firstQuotes.has(id),
  }[metric];
  return events.filter((event) => {
    const time = Date.parse(event.occurredAt);
    return time >= start && time < end && counts(event);
  });
}

function waitingDetails(
  { conversations, accountNames, detail }: OverviewContext,
  { detailIds, waitingForMeConversations }: CustomerAnalytics,
): OverviewDetail[] {
  const contactOf = new Map(conversations.map(({ id, contactId }) => [id, contactId]));
  const waiting = Map.groupBy(waitingForMeConversations, ({ customerId }) => customerId);
  return detailIds.waitingForMeCustomers.map((id) => {
    const waitingConversations = (waiting.get(id) ?? [])
      .toSorted((a, b) => compareCodeUnits(b.occurredAt, a.occurredAt) || compareCodeUnits(a.id, b.id))
      .map(({ accountId, conversationId, occurredAt }) => ({
        accountId,
        accountName: accountNames.get(accountId) || '账号',
        conversationId,
        contactId: (conversationId && contactOf.get(conversationId)) || null,
        at: occurredAt,
      }));
    const names = [...new Set(waitingConversations.map(({ accountName }) => accountName))].join('、');
    const customer = detail(id);
    const { accountId, conversationId, contactId, at } = waitingConversations[0] ?? customer;
    return {
      ...customer,
      ...{ accountId, conversationId, contactId, at, waitingConversations },
      evidence: `${waitingConversations.length} 段会话待回复 · ${names} · 最后有效消息来自客户`,
    };
  });
}
