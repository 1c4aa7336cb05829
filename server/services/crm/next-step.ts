import type { WorkflowPatch } from '../../../shared/conversations/conversation-inputs.ts';
import { sameAction } from '../../../shared/conversations/task-mirror.ts';
import type { TaskChange } from '../../../shared/crm/crm-workflow.ts';
import type { Conversation } from '../../../shared/types.ts';
import { listConversationTasks } from '../../db/crm/client-tasks.ts';
import type { Repository } from '../../db/repository.ts';
import type { CrmWorkflowStore } from './crm-workflow-store.ts';

/**
 * Changes the next step or the stage of a conversation. That a person did so is noted only once it is stored: a crash
 * in between leaves a step to be confirmed, not one that looks done. Null when the owner has no such conversation.
 */
export async function changeNextStep(
  { repository, workflow }: { repository: Repository; workflow: CrmWorkflowStore },
  owner: string,
  conversationId: string,
  patch: WorkflowPatch,
  { reason: why = '业务员明确设置会话下一步', beforeDue }: Partial<TaskChange> = {},
): Promise<Conversation | null> {
  const conversation = await repository.updateConversationWorkflow(owner, conversationId, patch);
  const changesStep = [patch.nextAction, patch.dueAt, patch.nextActionStatus].some(
    (value) => value !== undefined,
  );
  if (!conversation || !changesStep) return conversation;

  const { nextAction: text, dueAt, nextActionStatus: status } = conversation;
  const note = (id: string, action: TaskChange['action'], reason: string) =>
    workflow.task(
      owner,
      id,
      { status, snoozeUntil: undefined },
      { action, reason, beforeDue, afterDue: dueAt },
    );
  const action = patch.dueAt === undefined ? 'updated' : 'rescheduled';
  await note(conversationId, action, why);
  for (const task of await listConversationTasks(repository.database, owner, conversationId)) {
    const movedAlong = task.done === (status === 'completed') && sameAction(task, { text, dueAt });
    if (movedAlong) await note(task.id, 'updated', '与人工会话下一步同步');
  }
  return conversation;
}
