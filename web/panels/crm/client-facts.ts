import { hasNextStep } from '../../../shared/conversations/conversation-workflow.ts';
import { resolveSalesStage } from '../../../shared/conversations/sales-stage.ts';
import { sameAction } from '../../../shared/conversations/task-mirror.ts';
import type { ClientPanelSnapshot, ClientTask } from '../../../shared/crm/client-panel.ts';
import { isReaction } from '../../../shared/messages/reaction.ts';
import type { Conversation, Message } from '../../../shared/types.ts';
import type { ClientStep } from '../../api/routes/client-panel.ts';
import type { TypedText } from '../../editing/merge-changes.ts';
import type { NewRecord } from '../../editing/new-record.ts';
import { formatLocalClock, formatLocalDay } from '../../format/dates.ts';
import { stageSources } from '../../workbench/crm/stage-source.ts';

/** "2025/3/18 08:31" in the time zone of this computer. */
export function timeText(instant: string): string {
  return `${formatLocalDay(instant)} ${formatLocalClock(instant)}`;
}

const hasLeft = new Set<string>(['sent', 'delivered', 'read', 'accepted']);

/** The last that was really said, by either side. */
export function lastContact(messages: readonly Message[]): Message | undefined {
  return messages.findLast((message) => {
    const { direction, status, revokedAt, imported } = message;
    const isSaid = !revokedAt && !imported && !isReaction(message);
    return isSaid && (direction === 'inbound' || hasLeft.has(status));
  });
}

/** What is typed in the panel and not saved yet. */
export interface UnsavedNotes {
  newTask: { text: string; creation?: NewRecord<ClientStep> };
  blocker: TypedText | undefined;
}

/** Something to do, as the panel shows it: a task, or the conversation's own next step. */
export type PanelTask = Pick<ClientTask, 'id' | 'text' | 'dueAt' | 'metadata'> & { isNextStep?: boolean };

/** A next step that a task stands for already is the same thing to do. */
export function openTasks(conversation: Conversation, tasks: readonly ClientTask[]): PanelTask[] {
  const { id, nextAction, dueAt } = conversation;
  const open = tasks.filter(({ done }) => !done);
  const step = { text: nextAction, dueAt };
  const isAlone = hasNextStep(conversation) && !open.some((task) => task.id === id || sameAction(task, step));
  return isAlone ? [...open, { id, ...step, isNextStep: true }] : open;
}

/** Only what a person has set or confirmed can be late. */
export function isLate({ dueAt, metadata, isNextStep }: PanelTask, now: number): boolean {
  return dueAt !== null && Boolean(isNextStep || metadata?.confirmed) && Date.parse(dueAt) < now;
}

/** How far the sale is, who says so, and whether a person did. */
export function progressText(
  snapshot: ClientPanelSnapshot | undefined,
  sources: Parameters<typeof resolveSalesStage>[0],
): string {
  const { stage, rawValue, confirmed, source } = resolveSalesStage(sources);
  const isSystem = snapshot?.classification.kind === 'system';
  return [
    isSystem ? '不进入销售漏斗' : (stage ?? rawValue ?? '未确认'),
    confirmed ? '人工确认' : '待人工确认',
    stageSources[source],
  ].join(' · ');
}
