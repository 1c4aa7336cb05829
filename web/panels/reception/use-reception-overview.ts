import { useQuery } from '@tanstack/react-query';
import { queries } from '../../api/query-table.ts';
import { usePolling } from '../../api/use-polling.ts';

/** Events tell of what the server does; only asking tells whether it still can. */
export function useReceptionOverview() {
  return useQuery({ ...queries.reception, refetchInterval: usePolling(5000) });
}
