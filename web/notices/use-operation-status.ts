import { useQuery } from '@tanstack/react-query';
import { apiClient } from '../api/api-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { usePolling } from '../api/use-polling.ts';

/** What still has to be sent, and what could not be. */
export function useOperationStatus() {
  return useQuery({
    queryKey: queryKeys.operationSafety,
    queryFn: apiClient.operationStatus,
    refetchInterval: usePolling(3000),
    retry: false,
  });
}
