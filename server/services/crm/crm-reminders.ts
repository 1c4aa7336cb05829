import { createHash } from 'node:crypto';
import type { CrmWorkItem } from '../../../shared/crm/crm-overview.ts';
import type { CrmReminder } from '../../../shared/crm/crm-reminder.ts';
import type { TaskMetadata } from '../../../shared/crm/crm-workflow.ts';
import { overviewRows, type UnansweredMessage } from '../../db/crm/overview-rows.ts';
import type { CrmOverviewService } from './crm-overview-service.ts';
import type { CustomerScope } from './customer-book.ts';
import type { BooksNeeds, OpenBook } from './customer-books.ts';

interface ReminderNeeds extends BooksNeeds {
  overview: CrmOverviewService;
}

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

/** What is due, and which of it to announce. Nothing runs by itself: the page asks. */
export class CrmReminders {
  readonly #needs: ReminderNeeds;

  constructor(needs: ReminderNeeds) {
    this.#needs = needs;
  }

  async list(scope: CustomerScope): Promise<CrmReminder[]> {
    const { overview, database } = this.#needs;
    const book = await overview.open(scope);
    const { rows } = overview.workOf(book);
    const { responseHours, cooldownHours = 24 } = book.workflowOf('rules');
    const planned = rows.flatMap((item) => workReminder(book, item, cooldownHours) ?? []);
    if (!responseHours) return planned;
    const unanswered = await overviewRows.readUnansweredMessages(database, scope.owner, scope.accountId);
    const late = unanswered.flatMap((message) => replyReminder(book, message, responseHours) ?? []);
    return [...planned, ...late];
  }

  /** Notes that the user saw an announcement. One that has changed since stays to be announced. */
  async acknowledge(owner: string, id: string, version: string): Promise<void> {
    const reminders = await this.list({ owner, accountId: null });
    const seen = reminders.find((reminder) => reminder.id === id && reminder.version === version);
    if (!seen?.taskId || !seen.notifiable) return;
    const notified = { notifiedVersion: version, notifiedAt: new Date(this.#needs.now()).toISOString() };
    const change = { action: 'notified', reason: '非阻塞提醒已展示' } as const;
    await this.#needs.workflow.task(owner, seen.taskId, notified, change);
  }
}

function workReminder(
  { owner, workflowOf, now }: OpenBook,
  item: CrmWorkItem,
  cooldownHours: number,
): CrmReminder | null {
  if (item.kind === 'unplanned') return null;
  // A suggestion is nobody's task yet.
  const taskId = item.kind === 'followup' ? null : item.taskId;
  const task = taskId === null ? undefined : workflowOf(taskId).task;
  if (task && task.status !== 'pending') return null;
  const type = reminderType(item, now);
  const version = createHash('sha256')
    .update([item.id, type, item.dueAt ?? '', task?.createdAt ?? 'legacy', task?.dueVersion ?? 0].join('|'))
    .digest('hex');
  const unknownSource = type === 'waiting_customer' ? '系统报价发送凭证' : '旧记录，来源待核实';
  return {
    id: item.id,
    type,
    taskId,
    conversationId: item.conversationId,
    accountId: item.accountId,
    customer: item.name,
    owner: task?.owner ?? owner,
    title: item.nextAction,
    reason: reasonOf(item, type, task, now),
    source: task?.source ?? unknownSource,
    dueAt: item.dueAt,
    timeZone: task?.timeZone ?? '未知',
    version,
    status: 'pending',
    ...(item.quoteId && { quoteId: item.quoteId }),
    notifiable:
      type === 'task_overdue' && task !== undefined && isToAnnounce(task, version, now, cooldownHours),
    ...(task?.snoozeUntil && { snoozeUntil: task.snoozeUntil }),
  };
}

function reminderType(
  { kind, needsRevision, verification, dueAt }: CrmWorkItem,
  now: number,
): CrmReminder['type'] {
  if (kind === 'quote') return needsRevision ? 'unverified' : 'waiting_customer';
  if (verification !== 'confirmed') return 'unverified';
  return dueAt !== null && Date.parse(dueAt) < now ? 'task_overdue' : 'task_due';
}

function reasonOf(
  { nextAction, dueAt, evidence }: CrmWorkItem,
  type: CrmReminder['type'],
  task: TaskMetadata | undefined,
  now: number,
): string {
  switch (type) {
    case 'task_overdue': {
      const minutes = Math.max(1, Math.floor((now - Date.parse(dueAt ?? '')) / MINUTE_MS));
      const zone = task?.timeZone ?? '时区未记录';
      return `${nextAction} 未完成；截止 ${dueAt}（${zone}），已逾期 ${minutes} 分钟。`;
    }
    case 'task_due':
      return `已确认任务尚未到期；截止 ${dueAt ?? '未设置'}。`;
    case 'waiting_customer':
      return '我方已发报价，等待客户答复；这是跟进建议，不是我方任务逾期。';
    default:
      return evidence;
  }
}

function isToAnnounce(
  { snoozeUntil, notifiedVersion, notifiedAt }: TaskMetadata,
  version: string,
  now: number,
  cooldownHours: number,
): boolean {
  if (snoozeUntil && Date.parse(snoozeUntil) > now) return false;
  return (
    notifiedVersion !== version || !notifiedAt || now - Date.parse(notifiedAt) >= cooldownHours * HOUR_MS
  );
}

/** Only for those whom a person took for customers. */
function replyReminder(
  { owner, workflowOf, now }: OpenBook,
  { id, conversationId, accountId, occurredAt, customer }: UnansweredMessage,
  responseHours: number,
): CrmReminder | null {
  const { kind } = workflowOf(conversationId);
  const deadline = Date.parse(occurredAt) + responseHours * HOUR_MS;
  if ((kind !== 'customer' && kind !== 'opportunity') || deadline >= now) return null;
  return {
    id: `response:${id}`,
    type: 'reply_timeout',
    taskId: null,
    conversationId,
    accountId,
    customer,
    owner,
    title: '回复客户来信',
    reason: `最后有效来信超过人工配置的 ${responseHours} 小时响应时限；请定位原消息核对。`,
    source: '已配置响应规则 + 非导入客户来信',
    dueAt: new Date(deadline).toISOString(),
    timeZone: 'UTC',
    version: id,
    status: 'pending',
    messageId: id,
    notifiable: false,
  };
}
