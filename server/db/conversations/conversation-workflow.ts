import type { WorkflowPatch } from '../../../shared/conversations/conversation-inputs.ts';
import { openTaskLimit, sameAction, taskText } from '../../../shared/conversations/task-mirror.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Conversation } from '../../../shared/types.ts';
import { recordTaskChange } from '../crm/followup-facts.ts';
import { updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { dbTime, now, requireOwner } from '../records.ts';
import { conversations } from './conversations.ts';

/** The user's next step on a chat, and the client tasks that stand for the same step. */
export const conversationWorkflow = { updateConversationWorkflow };

export interface Workflow {
  next_action: string | null;
  due_at: string | null;
  next_action_status: 'pending' | 'completed';
  stage_override: string | null;
}

export interface TaskRow {
  id: string;
  text: string;
  due_at: string | null;
  done: number;
}

async function updateConversationWorkflow(
  database: Database,
  owner: string,
  id: string,
  patch: WorkflowPatch,
): Promise<Conversation | null> {
  requireOwner(owner);
  const conversation = await conversations.getConversation(database, owner, id);
  if (!conversation) return null;
  const { nextAction, dueAt, nextActionStatus, stageOverride } = patch;
  if (nextAction !== undefined || dueAt !== undefined || nextActionStatus !== undefined) {
    await retryTransaction(database, (transaction) =>
      changeNextAction(transaction, conversation, owner, patch),
    );
  } else if (stageOverride !== undefined) {
    await updateRow(database, 'conversations', id, {
      stage_override: stageOverride,
      updated_at: dbTime(now()),
    });
  }
  return conversations.getConversation(database, owner, id);
}

async function changeNextAction(
  transaction: DatabaseTransaction,
  conversation: Conversation,
  owner: string,
  patch: WorkflowPatch,
): Promise<void> {
  const stored = await lockWorkflow(transaction, conversation);
  if (!stored) return;
  const time = now();
  const next = nextWorkflow(stored, patch);
  const completes = next.next_action_status === 'completed';
  const tasks = await lockTasks(transaction, owner, conversation.id);
  const mirrors = tasks.filter((task) => mirrorsAction(task, stored));
  if (!completes) refuseTooManyTasks(tasks, mirrors.filter((task) => task.done).length);
  await updateRow(transaction, 'conversations', conversation.id, { ...next, updated_at: dbTime(time) });
  for (const task of mirrors) {
    await updateRow(transaction, 'workbench_client_tasks', task.id, {
      text: taskText(next.next_action) || undefined,
      due_at: next.due_at,
      done: completes ? 1 : 0,
      completed_at: completes && !task.done ? time : undefined,
      updated_at: time,
    });
  }
  const times = { from: utcText(stored.due_at), to: next.due_at };
  await recordTaskChange(transaction, conversation, {
    text: next.next_action,
    completed: completes && stored.next_action_status !== 'completed',
    rescheduled: patch.dueAt !== undefined && times.from !== times.to ? times : undefined,
  });
}

/** `opening` of them are about to be opened. */
export function refuseTooManyTasks(tasks: readonly TaskRow[], opening: number): void {
  if (tasks.filter((task) => !task.done).length + opening > openTaskLimit) {
    throw new DomainError('CLIENT_TASK_LIMIT', 422, '每个会话最多 5 条未完成待办，请先完成或取消一条');
  }
}

/** Editing the text or the time of a step opens it again; without a text there is no time. */
function nextWorkflow(stored: Workflow, patch: WorkflowPatch) {
  const nextAction = patch.nextAction ?? stored.next_action ?? '';
  const edited = patch.nextAction !== undefined || patch.dueAt !== undefined;
  const dueAt = patch.dueAt === undefined ? stored.due_at : patch.dueAt;
  return {
    next_action: nextAction,
    due_at: nextAction === '' ? null : utcText(dueAt),
    next_action_status: patch.nextActionStatus ?? (edited ? 'pending' : stored.next_action_status),
    stage_override: patch.stageOverride === undefined ? stored.stage_override : patch.stageOverride,
  };
}

export function mirrorsAction(task: TaskRow, { next_action, due_at, next_action_status }: Workflow): boolean {
  return (
    Boolean(task.done) === (next_action_status === 'completed') &&
    sameAction({ text: task.text, dueAt: task.due_at }, { text: next_action, dueAt: due_at })
  );
}

/** The next step of the conversation. Contact and conversation stay locked, and after them come its tasks. */
export async function lockWorkflow(
  transaction: DatabaseTransaction,
  { id, accountId, contactId }: Pick<Conversation, 'id' | 'accountId' | 'contactId'>,
): Promise<Workflow | undefined> {
  // The events refer to the account, which everybody locks before a contact.
  await lockShared(transaction, 'channel_accounts', accountId);
  await transaction.query('SELECT id FROM contacts WHERE id = $1 FOR UPDATE', [contactId]);
  const { rows } = await transaction.query<Workflow>(
    `SELECT next_action, due_at, next_action_status, stage_override FROM conversations WHERE id = $1 FOR UPDATE`,
    [id],
  );
  return rows[0];
}

export async function lockTasks(
  transaction: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<TaskRow[]> {
  const { rows } = await transaction.query<TaskRow>(
    `SELECT id, text, due_at, done FROM workbench_client_tasks
     WHERE owner_user_id = $1 AND conversation_id = $2 FOR UPDATE`,
    [owner, id],
  );
  return rows;
}

const utcText = (time: string | null) => time && new Date(time).toISOString();
