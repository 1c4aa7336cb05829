import { useQuery } from '@tanstack/react-query';
import { apiClient } from '../api/api-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { usePolling } from '../api/use-polling.ts';

export function useHistoryTasks() {
  const refetchInterval = usePolling(5000);
  return useQuery({
    queryKey: queryKeys.historyTasks,
    queryFn: apiClient.historyTasks,
    refetchInterval,
    retry: false,
  });
}
