import { compareCodeUnits } from '../text.ts';
import type { Conversation } from '../types.ts';
import { isQuote } from './sales-stage.ts';

// The next step of a conversation, how long its customer has been silent, and the order that follows from both.

const DAY_MS = 86_400_000;

interface ConversationInteraction {
  status: 'unknown' | 'active' | 'silent';
  label: string;
  silenceDays: number | null;
}

/** Only the customer's own messages end a silence. */
export function conversationInteraction(
  lastInboundAt: string | null | undefined,
  now = Date.now(),
  silentAfterDays = 7,
): ConversationInteraction {
  const silenceDays = daysSince(lastInboundAt, now);
  if (silenceDays === null) return { status: 'unknown', label: '暂无客户互动记录', silenceDays };
  return silenceDays >= silentAfterDays
    ? { status: 'silent', label: '历史覆盖待核实', silenceDays }
    : { status: 'active', label: '近期有互动', silenceDays };
}

/** Whole days since the customer last wrote, 0 when that is unknown. */
function silenceDays(conversation: Pick<Conversation, 'lastInboundAt'>, now = Date.now()): number {
  return daysSince(conversation.lastInboundAt, now) ?? 0;
}

function daysSince(time: string | null | undefined, now: number): number | null {
  const elapsed = now - Date.parse(time ?? '');
  return Number.isNaN(elapsed) ? null : Math.max(0, Math.floor(elapsed / DAY_MS));
}

type NextStep = Pick<Conversation, 'nextAction' | 'nextActionStatus' | 'dueAt'> &
  Partial<Pick<Conversation, 'isStepSuggested'>>;

/** Whether somebody planned what is still to do. A chat that was only opened brings a suggestion, not work. */
export function hasNextStep({
  nextAction,
  nextActionStatus,
  isStepSuggested = false,
}: Omit<NextStep, 'dueAt'>): boolean {
  return nextAction.trim() !== '' && nextActionStatus !== 'completed' && !isStepSuggested;
}

export function isOverdue(conversation: NextStep, now = Date.now()): boolean {
  return hasNextStep(conversation) && Date.parse(conversation.dueAt ?? '') < now;
}

type Sortable = NextStep & Pick<Conversation, 'id' | 'lastInboundAt' | 'lastMessageAt' | 'createdAt'>;

/** Overdue first, then the longest silence, then the latest message. */
export function sortConversations<Row extends Sortable>(
  conversations: readonly Row[],
  now = Date.now(),
): Row[] {
  return conversations
    .map((conversation) => ({
      conversation,
      overdue: Number(isOverdue(conversation, now)),
      silence: silenceDays(conversation, now),
      latest: conversation.lastMessageAt ?? conversation.createdAt,
    }))
    .sort(
      (a, b) =>
        b.overdue - a.overdue ||
        b.silence - a.silence ||
        compareCodeUnits(b.latest, a.latest) ||
        compareCodeUnits(a.conversation.id, b.conversation.id),
    )
    .map(({ conversation }) => conversation);
}

/** What is due by the end of today, in the time zone of the machine, overdue steps included. */
export function dueConversations<Row extends NextStep & Pick<Conversation, 'id'>>(
  conversations: readonly Row[],
  now = new Date(),
): Row[] {
  const endOfToday = new Date(now).setHours(24, 0, 0, 0);
  return conversations
    .filter((conversation) => isOverdue(conversation, endOfToday))
    .sort((a, b) => compareCodeUnits(a.dueAt ?? '', b.dueAt ?? '') || compareCodeUnits(a.id, b.id));
}

interface ConversationListStatus {
  label: string;
  kind: 'imported' | 'new' | 'followup' | 'reply' | 'quoted';
}

type Listed = NextStep &
  Pick<Conversation, 'imported' | 'lastDirection' | 'unreadCount' | 'stageOverride' | 'lastOutboundMessage'>;

export function conversationStatus(conversation: Listed, now = Date.now()): ConversationListStatus {
  const { imported, lastDirection, nextAction, unreadCount, stageOverride, lastOutboundMessage } =
    conversation;
  if (imported && !lastDirection && !nextAction) return { label: '已导入', kind: 'imported' };
  if (unreadCount > 0) return { label: '新消息', kind: 'new' };
  if (isOverdue(conversation, now)) return { label: '待跟进', kind: 'followup' };
  if (lastDirection === 'inbound') return { label: '等你回', kind: 'reply' };
  if (stageOverride === 'quoting' || isQuote(lastOutboundMessage ?? ''))
    return { label: '已报价', kind: 'quoted' };
  return { label: '待跟进', kind: 'followup' };
}
