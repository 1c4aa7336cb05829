/*
 * Adds, edits, confirms, snoozes and cancels the tasks of a conversation. The task itself lives
 * either in a store row or in the next step of the conversation, and taskOf tells which of the two
 * an id means. Each path writes the task data first, if there is any to write, and then passes
 * status, action, reason and due dates on. Confirming and snoozing touch the workflow store alone.
 */
import { sameAction } from '../../../shared/conversations/task-mirror.ts';
import type {
  ClientTaskControl,
  ClientTaskPatch,
  NewClientTask,
} from '../../../shared/crm/client-panel-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { clientTasks } from '../../db/crm/client-tasks.ts';
import type { Repository } from '../../db/repository.ts';
import type { CrmWorkflowStore } from './crm-workflow-store.ts';
import { changeNextStep } from './next-step.ts';

// A conversation's own next step is a task under the conversation's id, as long as no row has that id. Who changed a
// task and why is noted only once the change is stored: after a crash in between it has to be confirmed again.

interface TaskNeeds {
  repository: Repository;
  store: BoundStore<typeof clientTasks>;
  workflow: CrmWorkflowStore;
  now: () => number;
}

/** Gives the task's id. */
export async function addClientTask(
  needs: TaskNeeds,
  owner: string,
  conversation: Conversation,
  { timeZone, ...task }: NewClientTask,
): Promise<string> {
  // The time zone was taken out of the task above, because it goes to the workflow store and not
  // into the row.
  const id = await needs.store.createClientTask(owner, conversation, task);
  // Asked for again after a lost answer.
  if ((await needs.workflow.get(owner, id)).task) return id;
  // If this write fails, the row is already there. A repeat that gets the same id finds no
  // workflow task in the check above and comes here again.
  await needs.workflow.task(
    owner,
    id,
    { status: task.done ? 'completed' : 'pending', ...(timeZone && { timeZone }) },
    { action: 'created', reason: '业务员明确建立待办', afterDue: task.dueAt },
  );
  return id;
}

export async function editClientTask(
  needs: TaskNeeds,
  owner: string,
  conversation: Conversation,
  id: string,
  { reason, timeZone, ...change }: ClientTaskPatch,
): Promise<void> {
  const store = needs.store;
  // Only the conversation's own id needs the lookup. Any other id goes straight to the store.
  if (id === conversation.id && !(await taskOf(needs, owner, conversation, id))) {
    return editNextStep(needs, owner, conversation, { reason, ...change });
  }
  const { before, after } = await store.changeClientTask(owner, conversation, id, change);
  // This follows the request, while the status below follows the stored row. A new text for a
  // finished task is noted as 'updated' and still carries 'completed'. A due date in the patch
  // outranks both: done together with dueAt is noted as 'rescheduled'.
  const action = change.done ? 'completed' : 'updated';
  await needs.workflow.task(
    owner,
    id,
    {
      status: after.done ? 'completed' : 'pending',
      snoozeUntil: undefined,
      ...(timeZone && { timeZone }),
    },
    {
      action: change.dueAt === undefined ? action : 'rescheduled',
      reason: reason ?? '业务员修改待办',
      beforeDue: before.dueAt,
      afterDue: after.dueAt,
    },
  );
}

/** Confirms, puts off or gives up a task. */
export async function controlClientTask(
  needs: TaskNeeds,
  owner: string,
  conversation: Conversation,
  id: string,
  { action, until, reason, timeZone }: ClientTaskControl,
): Promise<void> {
  const { id: conversationId, nextAction, dueAt: stepDueAt, nextActionStatus } = conversation;
  const task = await taskOf(needs, owner, conversation, id);
  // Without a row, the id can still mean the next step, provided that the step has a text. This
  // check and the next run before anything is written.
  if (!task && (id !== conversationId || !nextAction)) {
    throw new DomainError('TASK_NOT_FOUND', 404, '待办不存在');
  }
  // Date.parse gives NaN for a missing or unreadable date, and no comparison with NaN holds. The
  // negated form therefore rejects those too, along with the past and the present moment; a plain
  // "<=" would let NaN through.
  if (action === 'snooze' && !(Date.parse(until ?? '') > needs.now())) {
    throw new DomainError('TASK_SNOOZE', 422, '稍后提醒时间必须在未来');
  }
  if (action === 'cancel') {
    // A row may say the same as the next step. If the two agree in action and in being done,
    // cancelling ends both, or the step would stay open after its row is closed. A row that
    // differs is closed alone.
    const isNextStep =
      !task ||
      (task.done === (nextActionStatus === 'completed') &&
        sameAction(task, { text: nextAction, dueAt: stepDueAt }));
    if (isNextStep) {
      // The step ends as 'completed' with its text kept. That it was cancelled is told only by the
      // workflow call below.
      const ended = { nextAction, nextActionStatus: 'completed' } as const;
      await changeNextStep(needs, owner, conversationId, ended, { reason });
    }
    if (task) await needs.store.closeClientTask(owner, id);
  }
  // None of these actions moves the due date, so the same value is noted as before and after.
  const dueAt = task ? task.dueAt : stepDueAt;
  await needs.workflow.task(
    owner,
    id,
    {
      ...(action === 'confirm' && { confirmed: true }),
      ...(action === 'cancel' && { status: 'cancelled' as const }),
      ...(action === 'snooze' && { snoozeUntil: until }),
      ...(timeZone && { timeZone }),
    },
    { action, reason, beforeDue: dueAt, afterDue: dueAt },
  );
}

/**
 * Looks among the tasks of this conversation only, so the id of a task elsewhere counts as not
 * found.
 */
async function taskOf(needs: TaskNeeds, owner: string, conversation: Conversation, id: string) {
  const tasks = await needs.store.listConversationTasks(owner, conversation.id);
  return tasks.find((task) => task.id === id);
}

/** What was only suggested so far becomes the user's own step with its first change, so its text comes along. */
async function editNextStep(
  needs: TaskNeeds,
  owner: string,
  { id, nextAction, dueAt, nextActionStatus }: Conversation,
  { text, done, dueAt: newDueAt, reason = '业务员修改下一步' }: ClientTaskPatch,
): Promise<void> {
  // A patch with no more than a reason leaves nothing to change in the step, so only the workflow
  // store hears of it.
  if (text === undefined && done === undefined && newDueAt === undefined) {
    const unchanged = { status: nextActionStatus, snoozeUntil: undefined };
    return needs.workflow.task(owner, id, unchanged, { action: 'updated', reason, afterDue: dueAt });
  }
  await changeNextStep(
    needs,
    owner,
    id,
    {
      nextAction: text ?? nextAction,
      ...(newDueAt !== undefined && { dueAt: newDueAt }),
      ...(done !== undefined && { nextActionStatus: done ? 'completed' : 'pending' }),
    },
    { reason, beforeDue: dueAt },
  );
}
