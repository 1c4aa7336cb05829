import { apiClient } from '../api/api-client.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { withMessage } from '../api/told-records.ts';
import type { ChatName } from './chat-storage.ts';
import type { Delivery } from './deliver.ts';

/** Brings the page in line with a message that is settled; one that has left is in its chat at once. */
export function showSent([, conversation]: ChatName, id: string, delivery: Delivery): void {
  if (delivery.outcome === 'sent' && delivery.message) {
    const { message } = delivery;
    queryClient.setQueryData(
      queryKeys.messages(conversation),
      (messages) => messages && withMessage(messages, message),
    );
  }
  // It doesn't wait any more, and until the queue has been read again it would seem to.
  queryClient.setQueryData(
    queryKeys.sendQueue,
    (queue) => queue && { ...queue, waiting: queue.waiting.filter((send) => send.id !== id) },
  );
  queryClient.invalidateQueries({ queryKey: queryKeys.sendQueue });
}

/**
 * Ends the notices of failed messages in whose place another one has left: nobody is to send the old words from there. One in
 * doubt keeps its own, since its user still has to look at it.
 */
export function dismissReplaced(chat: ChatName, ids: ReadonlySet<string>): void {
  for (const id of ids) {
    apiClient
      .resolveQueuedSend({ id: `${chat[0]}:${id}`, action: 'dismiss' })
      .catch(() => {})
      .then(() => showSent(chat, id, { outcome: 'called off' }));
  }
}
