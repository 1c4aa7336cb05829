import { apiClient } from '../api/api-client.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { useShell } from './shell-context.ts';

/** Opens any conversation in the chat, also one of another account or one that was removed from the list. */
export function useOpenConversation(): (conversationId: string, messageId?: string) => Promise<void> {
  const { showConversation } = useShell();
  return async (conversationId, messageId) => {
    const conversation = await apiClient.conversationListAction(conversationId, 'restore');
    refreshCustomerWork();
    // The answer can come late: nobody is taken away from what they are writing by then.
    if (document.activeElement instanceof HTMLTextAreaElement) return;
    showConversation(conversation.accountId, conversation.id, messageId);
  };
}
