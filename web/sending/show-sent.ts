import type { Message } from '../../shared/types.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { refreshCustomerWorkSoon } from '../api/refresh.ts';
import type { ChatName } from './chat-storage.ts';
import type { Delivery } from './deliver.ts';

/** Brings the page in line with a message that is settled; one that has left is in its chat at once. */
export function showSent([, conversation]: ChatName, delivery: Delivery): void {
  const queryKey = queryKeys.messages(conversation);
  if (delivery.outcome === 'sent' && delivery.message) {
    const { message } = delivery;
    queryClient.setQueryData<Message[]>(queryKey, (messages) =>
      messages?.some(({ id }) => id === message.id) ? messages : messages && [...messages, message],
    );
  }
  queryClient.invalidateQueries({ queryKey });
  queryClient.invalidateQueries({ queryKey: queryKeys.operationSafety });
  refreshCustomerWorkSoon();
}
