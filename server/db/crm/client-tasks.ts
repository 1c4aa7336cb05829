import type { ClientTask } from '../../../shared/crm/client-panel.ts';
import type { ClientTaskPatch, NewClientTask } from '../../../shared/crm/client-panel-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Conversation } from '../../../shared/types.ts';
import {
  lockTasks,
  lockWorkflow,
  mirrorsAction,
  refuseTooManyTasks,
  type TaskRow,
} from '../conversations/conversation-workflow.ts';
import { insertRow, updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now, requireOwner } from '../records.ts';
import { requestedId } from '../requested-id.ts';
import { recordTaskChange } from './followup-facts.ts';

/** What is to do for a customer, up to five things in each chat. */
export const clientTasks = {
  listConversationTasks,
  createClientTask,
  changeClientTask,
  closeClientTask,
  deleteClientTask,
};

type StoredTask = Omit<ClientTask, 'metadata'>;
type Content = Pick<ClientTask, 'text' | 'done' | 'dueAt'>;
type Place = Pick<Conversation, 'id' | 'accountId' | 'contactId'>;

const taskNotFound = () => new DomainError('CLIENT_TASK_NOT_FOUND', 404, '待办不存在或无权访问');

/** The oldest first. */
export async function listConversationTasks(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<StoredTask[]> {
  requireOwner(owner);
  const { rows } = await handle.query<
    Omit<StoredTask, 'done' | 'updatedAt'> & { done: number; updatedAt: string | null }
  >(
    `SELECT id, contact_id AS "contactId", conversation_id AS "conversationId", text, done, due_at AS "dueAt",
       created_at AS "createdAt", updated_at AS "updatedAt", completed_at AS "completedAt"
     FROM workbench_client_tasks
     WHERE owner_user_id = $1 AND conversation_id = $2 ORDER BY created_at, id`,
    [owner, conversationId],
  );
  return rows.map((row) => ({
    ...row,
    done: row.done === 1,
    dueAt: row.dueAt && utcText(row.dueAt),
    createdAt: utcText(row.createdAt),
    updatedAt: row.updatedAt ?? row.createdAt,
  }));
}

/** Gives the new task's id, or that of the one which the same request has made before. */
function createClientTask(
  database: Database,
  owner: string,
  conversation: Place,
  { text, done, dueAt, requestId }: NewClientTask,
): Promise<string> {
  requireOwner(owner);
  const id = requestedId(owner, requestId, [conversation.id, text, done, dueAt]);
  return retryTransaction(database, async (transaction) => {
    if (!(await lockWorkflow(transaction, conversation))) throw taskNotFound();
    const tasks = await lockTasks(transaction, owner, conversation.id);
    if (tasks.some((task) => task.id === id)) return id;
    if (!done) refuseTooManyTasks(tasks, 1);
    const time = now();
    await insertRow(transaction, 'workbench_client_tasks', {
      id,
      owner_user_id: owner,
      contact_id: conversation.contactId,
      conversation_id: conversation.id,
      text,
      done: done ? 1 : 0,
      due_at: dueAt,
      created_at: time,
      updated_at: time,
      completed_at: done ? time : null,
    });
    await recordTaskChange(transaction, conversation, { text, completed: done });
    return id;
  });
}

/** The conversation's next step moves along if it stands for the same thing. Gives the task as it was and as it is. */
function changeClientTask(
  database: Database,
  owner: string,
  conversation: Place,
  id: string,
  change: ClientTaskPatch,
): Promise<{ before: Content; after: Content }> {
  requireOwner(owner);
  return retryTransaction(database, async (transaction) => {
    const nextStep = await lockWorkflow(transaction, conversation);
    const tasks = await lockTasks(transaction, owner, conversation.id);
    const task = tasks.find((candidate) => candidate.id === id);
    if (!nextStep || !task) throw taskNotFound();
    const before = contentOf(task);
    const { text = before.text, done = before.done, dueAt = before.dueAt } = change;
    if (before.done && !done) refuseTooManyTasks(tasks, 1);
    const time = now();
    await updateRow(transaction, 'workbench_client_tasks', id, {
      text,
      done: done ? 1 : 0,
      due_at: dueAt,
      updated_at: time,
      completed_at: done && !before.done ? time : undefined,
    });
    if (mirrorsAction(task, nextStep)) {
      await updateRow(transaction, 'conversations', conversation.id, {
        // It may be longer than a task's text, which then holds only its beginning.
        next_action: text === before.text ? undefined : text,
        due_at: dueAt,
        next_action_status: done ? 'completed' : 'pending',
        updated_at: dbTime(time),
      });
    }
    await recordTaskChange(transaction, conversation, {
      text,
      completed: done && !before.done,
      rescheduled: before.dueAt === dueAt ? undefined : { from: before.dueAt, to: dueAt },
    });
    return { before, after: { text, done, dueAt } };
  });
}

/** Puts away a task that was given up: it was not completed now. */
async function closeClientTask(handle: DatabaseTransaction, owner: string, id: string): Promise<void> {
  requireOwner(owner);
  await handle.query(
    'UPDATE workbench_client_tasks SET done = 1, updated_at = $3 WHERE id = $1 AND owner_user_id = $2',
    [id, owner, now()],
  );
}

async function deleteClientTask(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  id: string,
): Promise<void> {
  requireOwner(owner);
  await handle.query(
    'DELETE FROM workbench_client_tasks WHERE id = $1 AND owner_user_id = $2 AND conversation_id = $3',
    [id, owner, conversationId],
  );
}

function contentOf({ text, done, due_at }: TaskRow): Content {
  return { text, done: Boolean(done), dueAt: due_at && utcText(due_at) };
}

const utcText = (time: string) => new Date(time).toISOString();
