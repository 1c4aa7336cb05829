/*
 * Two hooks over the shared query table: one uses its entry unchanged, the other replaces the
 * fetch so that the answer carries its own round-trip time.
 */
import { useQuery } from '@tanstack/react-query';
import { apiClient } from '../api/api-client.ts';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';

export function useRuntime() {
  return useQuery(queries.runtime);
}

/** How the server is doing, and how many milliseconds its answer took. */
export function useHealth() {
  return useQuery({
    ...queries.health,
    queryFn: async () => {
      const askedAt = performance.now();
      const health = await apiClient.health();
      // Whole milliseconds: 41.6 becomes 42.
      return { health, elapsed: Math.round(performance.now() - askedAt) };
    },
    refetchInterval: usePolling(15_000),
    retry: false,
  });
}
