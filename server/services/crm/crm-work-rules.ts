import type { CrmWorkItem } from '../../../shared/crm/crm-overview.ts';
import { newestFeedback } from '../../../shared/crm/sales-records.ts';
import { settledQuotations, standingSales } from '../../../shared/crm/settled-quotations.ts';
import { latestRevisions } from '../../../shared/documents/quotation-family.ts';
import type { OverviewContext } from './crm-overview-context.ts';
import type { WorkChat, WorkRecords } from './crm-work-list.ts';
import { lastWords } from './last-words.ts';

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
  for (const { kind, quoteId, occurredAt } of facts.events) {
    if (kind === 'quote_sent' && occurredAt <= asOf) sentAt.set(quoteId, occurredAt);
  }
  // Without a number nobody has events.
  for (const { id, contactId, sentAt: at } of today.documents) {
    if (at && at <= asOf && !contacts.get(contactId)?.customerId) sentAt.set(id, at);
  }
  const lastWord = lastWords({ contacts }, today.conversations);
  const settled = settledQuotations(today.documents, sales, now);
  const feedback = Map.groupBy(
    standingSales(sales, now).filter(({ kind }) => kind === 'quote_feedback'),
    ({ quoteId }) => quoteId,
  );
  return latestRevisions(quotations.filter(({ id }) => sentAt.has(id))).flatMap((quotation) => {
    const { id, number, conversationId } = quotation;
    const [base, at = ''] = [chats.get(conversationId)?.base, sentAt.get(id)];
    const needsRevision = newestFeedback(feedback.get(id) ?? [])?.current.feedback === 'needs_revision';
    const hasAnswered = (lastWord(quotation) ?? '') > at;
    if (!base || settled.has(id) || (hasAnswered && !needsRevision)) return [];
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

/** The last second of the day in UTC+8. */
function endOfDay(day: unknown): string | null {
  const time = Date.parse(`${day}T23:59:59+08:00`);
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}
