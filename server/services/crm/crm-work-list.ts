import { conversationInteraction } from '../../../shared/conversations/conversation-workflow.ts';
import { inferConversationStage, resolveSalesStage } from '../../../shared/conversations/sales-stage.ts';
import { type CrmWorkItem, type CrmWorkList, sortOverviewWork } from '../../../shared/crm/crm-overview.ts';
import { type CustomerKind, classifyCustomer } from '../../../shared/crm/crm-workflow.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { CustomerRecords } from '../../db/crm/customer-records.ts';
import type { TellingMessage } from '../../db/crm/overview-rows.ts';
import { manualStage, type OverviewContext } from './crm-overview-context.ts';
import { groupByStage, shownStage, stagedRows } from './crm-stage-groups.ts';
import { quoteRows, taskRows } from './crm-work-rules.ts';
import type { OpenCustomer } from './customer-books.ts';

/** What the work list needs besides the context. */
export type WorkRecords = Pick<CustomerRecords, 'messages' | 'quotations' | 'sales' | 'today'>;

/** A conversation as the work list sees it. */
export interface WorkChat {
  chat: Conversation;
  kind: CustomerKind;
  /** The row without anything to do. */
  base: CrmWorkItem;
}

/** All that is to do for some customers, and what tells how far the sale to each of them has come. */
export interface CustomerWork {
  rows: CrmWorkItem[];
  chats: WorkChat[];
  staged: CrmWorkItem[];
}

export const workOf = (customer: OpenCustomer): CustomerWork =>
  customer.recall('work', () => customerWork(customer.context, customer.records, customer.now));

function customerWork(context: OverviewContext, records: WorkRecords, now: number): CustomerWork {
  const chats = workChats(context, records, now);
  const tasks = taskRows(context, chats);
  const quotes = quoteRows(context, chats, records, now);
  const planned = new Set(tasks.map(({ conversationId }) => conversationId));
  const unplanned = [...chats.values()]
    .filter(({ chat, kind }) => {
      const isEmptyImport = chat.imported && chat.lastDirection === null;
      return !isEmptyImport && kind !== 'system' && !planned.has(chat.id);
    })
    .map(({ base }) => ({ ...base, nextAction: '设置下一次行动', evidence: '未设待办或下一次行动' }));
  return {
    rows: sortOverviewWork([...tasks, ...quotes, ...unplanned]),
    chats: [...chats.values()],
    staged: stagedRows(context, [...chats.values()]),
  };
}

/** The work for all of them in one list. */
export function workList(works: readonly CustomerWork[], now: number): CrmWorkList {
  return {
    updatedAt: new Date(now).toISOString(),
    rows: sortOverviewWork(works.flatMap(({ rows }) => rows)),
    ...groupByStage(
      works.flatMap(({ staged }) => staged),
      works.flatMap(({ chats }) => chats).sort((a, b) => newestFirst(a.chat, b.chat)),
    ),
  };
}

function newestFirst(a: Conversation, b: Conversation): number {
  return (
    compareCodeUnits(b.lastMessageAt ?? '', a.lastMessageAt ?? '') ||
    compareCodeUnits(b.createdAt, a.createdAt)
  );
}

function workChats(context: OverviewContext, { messages }: WorkRecords, now: number): Map<string, WorkChat> {
  const { facts, conversations, withBusiness, accountNames, contacts, workflowOf } = context;
  const asOf = new Date(now).toISOString();
  const history = Map.groupBy(
    messages.filter(({ occurredAt }) => occurredAt <= asOf),
    ({ conversationId }) => conversationId,
  );
  const newest = new Map<string | null, string>();
  for (const { kind, conversationId, occurredAt } of facts.events) {
    const isMessage = kind === 'message_in' || kind === 'message_out';
    if (isMessage && occurredAt <= asOf) newest.set(conversationId, occurredAt);
  }
  return new Map(
    conversations.map((chat) => {
      const said = history.get(chat.id) ?? [];
      const contact = contacts.get(chat.contactId);
      const salesProgress = resolveSalesStage({
        contactStageOverride: contact?.stage,
        conversationStageOverride: chat.stageOverride,
        ruleStage: stageOf(said),
      });
      const { kind } = classifyCustomer({
        manual: workflowOf(chat.id).kind,
        stage: manualStage(chat, contacts),
        businessFacts: withBusiness.has(chat.id),
        messages: said,
      });
      const base: CrmWorkItem = {
        id: `conversation:${chat.id}`,
        kind: 'unplanned',
        taskId: null,
        contactId: chat.contactId,
        customerId: contact?.customerId ?? null,
        name: chat.contactName,
        phone: chat.contactPhone || '—',
        accounts: accountNames.get(chat.accountId) ?? '',
        accountId: chat.accountId,
        conversationId: chat.id,
        stage: shownStage(salesProgress),
        salesProgress,
        interaction: conversationInteraction(chat.lastInboundAt, now),
        // Without a number nobody has a history as a customer.
        lastAt: newest.get(chat.id) ?? (contact?.customerId ? null : chat.lastMessageAt),
        blocker: contact?.blocker || '—',
        nextAction: '',
        dueAt: null,
        at: null,
        evidence: '',
      };
      return [chat.id, { chat, kind, base }];
    }),
  );
}

/** What the messages themselves tell; that somebody wrote at all tells nothing. */
function stageOf(messages: readonly TellingMessage[]): string | null {
  const told = messages.map((message) => ({ ...message, revokedAt: null, imported: false }));
  const { stage } = inferConversationStage(told);
  return stage === 'first_contact' ? null : stage;
}
