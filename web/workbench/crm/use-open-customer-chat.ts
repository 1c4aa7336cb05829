import { useMutation } from '@tanstack/react-query';
import { apiClient } from '../../api/api-client.ts';
import { useOpenConversation } from '../../shell/use-open-conversation.ts';

interface ChatPlace {
  contactId?: string | null;
  conversationId?: string | null;
}

/** Opens the chat with a customer from any list, and begins one where there is none yet. */
export function useOpenCustomerChat() {
  const openConversation = useOpenConversation();
  return useMutation({
    async mutationFn({ contactId, conversationId }: ChatPlace) {
      const id = contactId ? (await apiClient.createContactConversation(contactId)).id : conversationId;
      if (!id) throw new Error('该客户还没有可打开的联系人，请先去通讯录补全');
      await openConversation(id);
    },
  });
}
