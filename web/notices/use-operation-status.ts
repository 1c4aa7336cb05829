import { useQuery } from '@tanstack/react-query';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';

/** What still has to be sent, and what could not be. */
export function useOperationStatus() {
  return useQuery({
    ...queries.operationSafety,
    refetchInterval: usePolling(3000),
    retry: false,
  });
}
