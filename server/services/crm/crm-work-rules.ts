import type { CrmWorkItem } from '../../../shared/crm/crm-overview.ts';
import { type CurrentSalesRecord, newestFeedback } from '../../../shared/crm/sales-records.ts';
import type { SentQuotation } from '../../db/crm/overview-rows.ts';
import type { OverviewContext } from './crm-overview-context.ts';
import type { WorkChat, WorkRecords } from './crm-work-list.ts';

type Chats = ReadonlyMap<string, WorkChat>;

/** Every open task; one counts as confirmed only while a person stands behind its present due time. */
export function taskRows({ facts, owner, workflowOf }: OverviewContext, chats: Chats): CrmWorkItem[] {
  return facts.tasks.flatMap(({ id, kind, taskId, conversationId, text, done, dueAt }) => {
    const base = chats.get(conversationId)?.base;
    const { task } = workflowOf(taskId);
    if (done || !base || task?.status === 'cancelled') return [];
    const isConfirmed =
      task?.confirmed === true &&
      task.status === 'pending' &&
      task.confirmedDueAt !== undefined &&
      isSameTime(task.confirmedDueAt, dueAt);
    return {
      ...base,
      id,
      kind,
      taskId,
      nextAction: text,
      dueAt,
      at: dueAt,
      verification: isConfirmed ? 'confirmed' : 'unverified',
      owner: task?.owner ?? owner,
      timeZone: task?.timeZone ?? '未记录',
      evidence: isConfirmed
        ? `人工任务「${text}」尚未完成；截止 ${dueAt ?? '未设置'}；来源：${task.source}`
        : '待核实：旧记录或规则建议，缺少人工任务确认与来源',
    };
  });
}

function isSameTime(a: string | null, b: string | null): boolean {
  return a && b ? Date.parse(a) === Date.parse(b) : !a && !b;
}

/** Quotations that wait for an answer, and those that the customer wants changed. */
export function quoteRows(
  { facts, contacts }: OverviewContext,
  chats: Chats,
  { quotations, sales, today }: Pick<WorkRecords, 'quotations' | 'sales' | 'today'>,
  now: number,
): CrmWorkItem[] {
  const asOf = new Date(now).toISOString();
  // The events come the oldest first, so the newest ones stay.
  const sentAt = new Map<string | null, string>();
  const answeredAt = new Map<string | null, string>();
  for (const { kind, quoteId, conversationId, occurredAt } of facts.events) {
    if (occurredAt > asOf) continue;
    if (kind === 'quote_sent') sentAt.set(quoteId, occurredAt);
    if (kind === 'message_in') answeredAt.set(conversationId, occurredAt);
  }
  // Without a number nobody has events.
  const isHidden = ({ contactId }: { contactId: string }) => !contacts.get(contactId)?.customerId;
  for (const { id, sentAt: at } of today.documents.filter(isHidden)) {
    if (at && at <= asOf) sentAt.set(id, at);
  }
  for (const { id, lastInboundAt: at } of today.conversations.filter(isHidden)) {
    if (at) answeredAt.set(id, at);
  }
  const saidTo = Map.groupBy(
    sales.filter(({ current }) => current.action !== 'retract' && Date.parse(current.occurredAt) <= now),
    ({ quoteId }) => quoteId,
  );
  return newestRevisions(quotations.filter(({ id }) => sentAt.has(id))).flatMap((quotation) => {
    const { id, number, conversationId } = quotation;
    const [base, at = ''] = [chats.get(conversationId)?.base, sentAt.get(id)];
    const answer = answerTo(saidTo.get(id) ?? []);
    const hasAnswered = (answeredAt.get(conversationId) ?? '') > at;
    if (!base || answer === 'closed' || (answer === 'open' && hasAnswered)) return [];
    const needsRevision = answer === 'needs_revision';
    const toDo = needsRevision
      ? { nextAction: '按反馈修改报价', evidence: `${number} 客户反馈需要调整` }
      : { nextAction: '跟进报价答复', evidence: `${number} 已确认发送，尚未收到客户回复` };
    const dueAt = endOfDay(quotation.validUntil);
    return {
      ...base,
      id: `quote:${id}`,
      kind: 'quote',
      quoteId: id,
      quoteNumber: number,
      at,
      dueAt,
      needsRevision,
      ...toDo,
    };
  });
}

function answerTo(records: readonly CurrentSalesRecord[]): 'closed' | 'needs_revision' | 'open' {
  const isOver = records.some(({ current }) => current.outcome === 'won' || current.outcome === 'lost');
  const feedback = newestFeedback(records.filter(({ kind }) => kind === 'quote_feedback'))?.current.feedback;
  if (isOver || feedback === 'accepted' || feedback === 'rejected') return 'closed';
  return feedback === 'needs_revision' ? 'needs_revision' : 'open';
}

function newestRevisions(quotations: readonly SentQuotation[]): SentQuotation[] {
  const newest = new Map<string, SentQuotation>();
  for (const quotation of quotations) {
    const known = newest.get(quotation.rootId);
    if (!known || quotation.revision > known.revision) newest.set(quotation.rootId, quotation);
  }
  return [...newest.values()];
}

/** The last second of the day in UTC+8. */
function endOfDay(day: unknown): string | null {
  const time = Date.parse(`${day}T23:59:59+08:00`);
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}
