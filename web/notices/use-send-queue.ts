import { useQuery } from '@tanstack/react-query';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';

/** What still has to be sent, and what could not be. */
export function useSendQueue() {
  return useQuery({
    ...queries.sendQueue,
    refetchInterval: usePolling(3000),
    retry: false,
  });
}
