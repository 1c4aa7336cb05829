import { useQuery } from '@tanstack/react-query';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';

export function useHistoryTasks() {
  const refetchInterval = usePolling(5000);
  return useQuery({
    ...queries.historyTasks,
    refetchInterval,
    retry: false,
  });
}
