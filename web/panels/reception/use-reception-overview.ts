import { useQuery } from '@tanstack/react-query';
import { queries } from '../../api/query-table.ts';
import { usePolling } from '../../api/use-polling.ts';

// Events tell of what the server does; only asking tells whether it still can.

/** Of all customers. */
export function useReceptionOverview() {
  return useQuery({ ...queries.reception, refetchInterval: usePolling(30_000) });
}

/** Of one customer: open chats ask all the time. */
export function useChatReception(conversationId: string) {
  return useQuery({ ...queries.chatReception(conversationId), refetchInterval: usePolling(5000) });
}
