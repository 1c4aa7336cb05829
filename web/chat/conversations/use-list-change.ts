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
  /** The newest message of the customer that the user knew of. */
  lastInboundAt?: string | null;
}

/** Changes where a conversation stands in the list. `onPutAway` closes it if it is open, and gives the way back. */
export function useListChange(onPutAway: (conversationId: string) => () => void) {
  return useMutation({
    mutationFn: async ({ id, action, lastInboundAt }: ListChange) => {
      if (action !== 'forget') return apiClient.conversationListAction(id, action, lastInboundAt);
      await apiClient.removeConversationRecord(id);
      return undefined;
    },
    // First of all: with the new list, which may be here before the answer, another would open in its place.
    onMutate: ({ id, action }) => (action === 'hide' || action === 'unread' ? onPutAway(id) : undefined),
    onError: (_error, _change, reopen) => reopen?.(),
    onSuccess(changed, { id }) {
      if (changed) {
        queryClient.setQueriesData<Conversation[]>({ queryKey: ['conversations'] }, (rows) =>
          rows?.map((row) => (row.id === id ? changed : row)),
        );
      }
      refreshCustomerWork();
    },
  });
}
