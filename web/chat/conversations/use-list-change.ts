import { useMutation } from '@tanstack/react-query';
import type { ConversationListAction } from '../../../shared/conversations/conversation-inputs.ts';
import type { Conversation } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { refreshCustomerWork } from '../../api/refresh.ts';

interface ListChange {
  id: string;
  /** "forget" removes the record of a conversation that has left the list. */
  action: ConversationListAction | 'forget';
}

/** Changes where a conversation stands in the list. `onPutAway` hears of those that are to be closed. */
export function useListChange(onPutAway: (conversationId: string) => void) {
  return useMutation({
    mutationFn: async ({ id, action }: ListChange) => {
      if (action !== 'forget') return apiClient.conversationListAction(id, action);
      await apiClient.removeConversationRecord(id);
      return undefined;
    },
    onSuccess(changed, { id, action }) {
      // First of all: with the new list another conversation would open in its place.
      if (action === 'hide' || action === 'unread') onPutAway(id);
      if (changed) {
        queryClient.setQueriesData<Conversation[]>({ queryKey: ['conversations'] }, (rows) =>
          rows?.map((row) => (row.id === id ? changed : row)),
        );
      }
      refreshCustomerWork();
    },
  });
}
