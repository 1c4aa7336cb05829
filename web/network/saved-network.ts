import type { NetworkStatus } from '../../shared/network/network-status.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';

/** A new way out was saved: the server logs its accounts in again over it. */
export function showSavedNetwork(saved: NetworkStatus): void {
  queryClient.setQueryData(queryKeys.network, saved);
  for (const queryKey of [queryKeys.accounts, queryKeys.runtime]) queryClient.invalidateQueries({ queryKey });
}
