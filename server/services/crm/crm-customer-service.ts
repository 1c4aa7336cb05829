import type { AnalyticsInput } from '../../../shared/crm/analytics.ts';
import {
  type CustomerPage,
  type CustomerRow,
  customerInRange,
  customerInView,
  dedupeCustomerList,
  matchesCustomerSearch,
  sortCustomersByDue,
  workTabOf,
} from '../../../shared/crm/crm-customer.ts';
import { workInTab } from '../../../shared/crm/crm-overview.ts';
import type { CustomerListQuery } from '../../../shared/crm/customer-inputs.ts';
import {
  type CustomerMessagePage,
  type CustomerProfile,
  groupCustomerQuoteAmounts,
} from '../../../shared/crm/customer-profile.ts';
import {
  customerTimelinePage,
  mergeCustomerTimeline,
  type TimelineCursor,
  type TimelinePage,
} from '../../../shared/crm/customer-timeline.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { instantSchema } from '../../../shared/ids.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { customerHistory } from '../../db/crm/customer-history-rows.ts';
import { customerNotFound, customerReads } from '../../db/crm/customer-repository.ts';
import { overviewRows } from '../../db/crm/overview-rows.ts';
import type { Database } from '../../db/engine/database.ts';
import { rowsOf, unstaged } from './crm-customer-rows.ts';
import { factsSince } from './crm-figures.ts';
import type { OverviewContext } from './crm-overview-context.ts';
import type { CrmOverviewService } from './crm-overview-service.ts';
import { groupByStage } from './crm-stage-groups.ts';
import { workOf } from './crm-work-list.ts';
import type { CustomerScope } from './customer-book.ts';
import type { OpenCustomer } from './customer-books.ts';

interface CustomerServiceNeeds {
  database: Database;
  overview: CrmOverviewService;
  now: () => number;
}

const PAGE = 20;

/** The list of customers, and what is known of each. */
export class CrmCustomerService {
  readonly #needs: CustomerServiceNeeds;
  readonly #store;

  constructor(needs: CustomerServiceNeeds) {
    this.#needs = needs;
    this.#store = bindStores(needs.database, customerReads, customerHistory, overviewRows);
  }

  /** All that is counted of them, from that time on. */
  async facts(owner: string, since: string): Promise<AnalyticsInput> {
    return factsSince(await this.#needs.overview.open({ owner, accountId: null }, since), since);
  }

  /** Everybody, the latest first. */
  async list(scope: CustomerScope): Promise<CustomerRow[]> {
    const { customers } = await this.#needs.overview.open(scope);
    return dedupeCustomerList(customers.flatMap(rowsOf));
  }

  async page(scope: CustomerScope, query: CustomerListQuery): Promise<CustomerPage> {
    const items = await this.list(scope);
    const now = this.#needs.now();
    const { q, stage, view, page, pageSize, start, end } = query;
    const range = start && end ? { start, end } : undefined;
    const kept = items.filter(
      (row) =>
        matchesCustomerSearch(row, q) &&
        (stage === undefined || row.stage === stage) &&
        customerInView(row, view, now) &&
        customerInRange(row, range),
    );
    const tab = workTabOf(view);
    const work = tab ? kept.flatMap((row) => row.work.filter((item) => workInTab(item, tab, now))) : [];
    return {
      items: ordered(kept, query, now).slice((page - 1) * pageSize, page * pageSize),
      total: kept.length,
      page,
      pageSize,
      matchingWorkCount: new Set(work.map(({ id }) => id)).size,
      updatedAt: new Date(now).toISOString(),
    };
  }

  async profile(owner: string, customerId: string): Promise<CustomerProfile> {
    const { customers, accountNames } = await this.#needs.overview.open({ owner, accountId: null });
    const found = customers.find(({ keys }) => keys.has(customerId));
    const own = found?.context.facts.customers.find(({ id }) => id === customerId);
    const customer = found && rowsOf(found).find(({ id }) => id === customerId);
    if (!own || !customer) throw customerNotFound();
    const [history, messagePage, analysis] = await Promise.all([
      this.#history(owner, customerId, accountNames),
      this.#messagePage(owner, customerId, accountNames),
      this.#store.readLatestAnalysis(owner, customerId),
    ]);
    return {
      customer,
      country: null,
      source: own.createdSource,
      firstSeenAt: own.firstSeenAt,
      ...contactsAndChats(own.contactIds, found),
      ...history,
      messagePage,
      quotedAmounts: groupCustomerQuoteAmounts(history.documents),
      aiSuggestion: analysis ? suggestedStage(analysis) : null,
      updatedAt: new Date(this.#needs.now()).toISOString(),
    };
  }

  async timeline(owner: string, customerId: string, place?: string): Promise<TimelinePage> {
    const cursor = place === undefined ? null : readCursor(place);
    const accountNames = await this.#store.readAccountNames(owner, null);
    const [{ documents, facts }, messages, messageTotal] = await Promise.all([
      this.#history(owner, customerId, accountNames),
      this.#store.readTimelineMessages(owner, customerId, cursor),
      this.#store.countCustomerMessages(owner, customerId),
    ]);
    const entries = mergeCustomerTimeline(messages.map(named(accountNames)), documents, facts);
    const { items, next } = customerTimelinePage(entries, cursor, PAGE);
    return { items, nextCursor: next && writeCursor(next), messageTotal };
  }

  async #history(owner: string, customerId: string, accountNames: OverviewContext['accountNames']) {
    const [documents, events] = await Promise.all([
      this.#store.readCustomerDocuments(owner, customerId),
      this.#store.listFollowupEvents(owner, customerId),
    ]);
    const facts = events.map((event) => ({
      id: event.id,
      accountId: event.account_id,
      conversationId: event.conversation_id,
      kind: event.kind,
      result: event.result,
      at: event.occurred_at,
      quoteId: event.quote_id,
    }));
    return {
      documents: documents.map(named(accountNames)),
      facts: facts
        .map(named(accountNames))
        .sort((a, b) => compareCodeUnits(b.at, a.at) || compareCodeUnits(a.id, b.id)),
    };
  }

  async #messagePage(
    owner: string,
    customerId: string,
    accountNames: OverviewContext['accountNames'],
  ): Promise<CustomerMessagePage> {
    const [rows, total] = await Promise.all([
      this.#store.readCustomerMessages(owner, customerId),
      this.#store.countCustomerMessages(owner, customerId),
    ]);
    const messages = rows.slice(0, PAGE).map(named(accountNames));
    return { messages, total, nextCursor: rows.length > PAGE ? (messages.at(-1)?.id ?? null) : null };
  }
}

function ordered(
  rows: readonly CustomerRow[],
  { sort, view }: CustomerListQuery,
  now: number,
): readonly CustomerRow[] {
  if (sort === 'due') return sortCustomersByDue(rows, view, now);
  if (view !== 'waiting') return rows;
  const since = ({ waitingConversations }: CustomerRow) => waitingConversations[0]?.at ?? '';
  return rows.toSorted((a, b) => compareCodeUnits(since(b), since(a)) || compareCodeUnits(a.id, b.id));
}

function named(accountNames: OverviewContext['accountNames']) {
  return <Row extends { accountId: string }>(row: Row): Row & { accountName: string } => ({
    ...row,
    accountName: accountNames.get(row.accountId) ?? '',
  });
}

function contactsAndChats(
  contactIds: readonly string[],
  customer: OpenCustomer,
): Pick<CustomerProfile, 'contacts' | 'conversations'> {
  const { contacts, conversations, accountNames } = customer.context;
  const { staged, chats } = workOf(customer);
  const { contactStages } = groupByStage(staged, chats);
  const stages = new Map(contactStages.map((stage) => [stage.contactId, stage]));
  return {
    contacts: contactIds.flatMap((contactId) => {
      const contact = contacts.get(contactId);
      if (!contact) return [];
      const { id, accountId, name, alias } = contact;
      const { salesProgress, interaction } = stages.get(id) ?? unstaged;
      return named(accountNames)({ id, accountId, name, alias, salesProgress, interaction });
    }),
    conversations: conversations
      .filter(({ contactId }) => contactIds.includes(contactId))
      .map(({ id, accountId, contactId, contactName, lastMessageAt, hiddenAt }) =>
        named(accountNames)({
          id,
          accountId,
          contactId,
          name: contactName,
          lastAt: lastMessageAt,
          hidden: hiddenAt !== null,
        }),
      ),
  };
}

function suggestedStage({
  conversationId,
  result,
}: {
  conversationId: string;
  result: string;
}): CustomerProfile['aiSuggestion'] {
  const { stage, stageReason } = parsed(result);
  if (typeof stage !== 'string') return null;
  return { stage, reason: typeof stageReason === 'string' ? stageReason : '', conversationId };
}

function writeCursor({ at, id }: TimelineCursor): string {
  return Buffer.from(JSON.stringify({ at, id })).toString('base64url');
}

function readCursor(text: string): TimelineCursor {
  const { at, id } = parsed(Buffer.from(text, 'base64url').toString());
  if (typeof at === 'string' && typeof id === 'string' && instantSchema.safeParse(at).success)
    return { at, id };
  throw new DomainError('TIMELINE_CURSOR', 400, '时间线位置无效，请重新打开客户');
}

/** The fields of an object in JSON, or none. */
function parsed(text: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(text));
  } catch {
    return {};
  }
}
