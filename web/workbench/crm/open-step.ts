import type { ClientPanelSnapshot } from '../../../shared/crm/client-panel.ts';
import { apiClient } from '../../api/api-client.ts';
import type { ClientStep } from '../../api/routes/client-panel.ts';
import { inForm, type Merged } from '../../editing/merge-changes.ts';
import type { NewRecord } from '../../editing/new-record.ts';

/** Something to do for a customer, as a row or a task showed it. */
export interface ShownStep {
  kind: 'client-task' | 'workflow' | 'followup';
  conversationId: string;
  /** Of a conversation's own next step the conversation's id. */
  id: string;
  text: string;
}

/** The same step as it is now. One that was done or replaced elsewhere is refused: another may stand in its place. */
export async function readOpenStep(shown: ShownStep): Promise<ClientStep> {
  const step = await findOpenStep(shown);
  if (!step) throw new Error(`「${shown.text}」已在另一处完成或更换，请核对现在的下一步`);
  return step;
}

/** Makes it the conversation's own next step, whatever was one before. */
export function setNextStep(conversationId: string, step: Merged<ClientStep>): Promise<unknown> {
  const next = inForm(step, ({ text: nextAction, dueAt }) => {
    return { nextAction, dueAt, nextActionStatus: 'pending' as const };
  });
  return apiClient.updateConversationWorkflow(conversationId, next);
}

/** Plans something beside what is planned already. */
export function addStep(
  creation: NewRecord<ClientStep>,
  conversationId: string,
  step: ClientStep,
  timeZone?: string,
): Promise<ClientPanelSnapshot> {
  return creation.save<ClientPanelSnapshot & { taskId?: string }>(step, {
    create: (named) => apiClient.createClientTask(conversationId, { ...named, timeZone }),
    async correct({ tasks, taskId }, over) {
      // Once it was done, what is typed here is to be done beside it.
      const task = tasks.find(({ id, done }) => id === taskId && !done);
      return task && apiClient.updateClientTask(conversationId, task.id, over(task), { timeZone });
    },
  });
}

async function findOpenStep({ kind, conversationId, id, text }: ShownStep): Promise<ClientStep | undefined> {
  if (kind === 'client-task') {
    const { tasks } = await apiClient.clientPanel(conversationId);
    const task = tasks.find((one) => one.id === id && !one.done);
    return task && { text: task.text, dueAt: task.dueAt };
  }
  const { workflow, followups } = await apiClient.conversationIntelligence(conversationId);
  if (kind === 'followup') {
    const suggested = followups.find((one) => one.id === id && one.status === 'pending');
    return suggested && { text: suggested.reason, dueAt: suggested.dueAt };
  }
  const { nextAction, dueAt, nextActionStatus } = workflow;
  return nextActionStatus === 'pending' && nextAction === text ? { text, dueAt } : undefined;
}
