import { hasNextStep } from '../../shared/conversations/conversation-workflow.ts';
import type { Conversation } from '../../shared/types.ts';

export type ConversationFilter = 'all' | 'unread' | 'followup' | 'archived' | 'removed';

/** What the list shows of the conversations, in the order given. */
export function visibleConversations(
  conversations: readonly Conversation[],
  filter: ConversationFilter,
  search: string,
): Conversation[] {
  const wanted = search.trim().toLowerCase();
  return conversations.filter(
    (conversation) => fitsFilter(conversation, filter) && (!wanted || holdsText(conversation, wanted)),
  );
}

function fitsFilter(conversation: Conversation, filter: ConversationFilter): boolean {
  const { hiddenAt, archivedAt, unreadCount } = conversation;
  if (filter === 'removed') return hiddenAt !== null;
  if (hiddenAt) return false;
  if (filter === 'archived') return archivedAt !== null;
  if (archivedAt) return false;
  if (filter === 'unread') return unreadCount > 0;
  return filter === 'all' || hasNextStep(conversation);
}

function holdsText({ contactName, contactPhone, lastMessage }: Conversation, wanted: string): boolean {
  return (
    contactName.toLowerCase().includes(wanted) ||
    contactPhone.includes(wanted) ||
    (lastMessage ?? '').toLowerCase().includes(wanted)
  );
}
