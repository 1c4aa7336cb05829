import { DomainError } from '../../../shared/domain-error.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';

export interface ConversationRemovalNeeds {
  repository: Repository;
  queue: {
    /** Whether a message of the conversation is on its way. One that waits has no row yet. */
    hasPendingSend(conversationId: string): boolean;
  };
  hooks: {
    /** Those who hold something about the conversation let go of it. */
    afterConversationRemoval: ((owner: string, conversationId: string) => Promise<void>)[];
  };
}

/** Deletes a conversation that the user took from the list, once everything in it has left or failed for sure. */
export async function removeConversation(
  { repository, queue, hooks }: ConversationRemovalNeeds,
  owner: string,
  id: string,
): Promise<Conversation> {
  const conversation = await repository.getConversation(owner, id);
  if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '没有找到这条会话');
  if (!conversation.hiddenAt) throw stillListed();
  const messages = await repository.listMessages(owner, id);
  // What waits is in the queue. A row may say so for good, when a document was taken back that had not arrived.
  const isUnsettled = messages.some(({ status }) => ['sending', 'unknown'].includes(status));
  if (isUnsettled || queue.hasPendingSend(id)) {
    throw new DomainError('CONVERSATION_SEND_PENDING', 409, '请先处理这条会话中未确认的发送记录');
  }
  // A message that comes in brings the conversation back.
  if (!(await repository.removeConversationRecord(owner, id))) throw stillListed();
  // It is gone, whatever becomes of them: each can also find out later.
  for (const forget of hooks.afterConversationRemoval) await forget(owner, id).catch(() => {});
  return conversation;
}

function stillListed(): DomainError {
  return new DomainError('CONVERSATION_NOT_REMOVED', 409, '请先将会话从列表移除');
}
