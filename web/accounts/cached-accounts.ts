import type { Account } from '../../shared/types.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';

/** Shows what the server said of an account in every list at once. The lists are then read again. */
export async function showAccount(account: Account): Promise<void> {
  const { accounts: queryKey } = queryKeys;
  // An answer that is on its way may be older.
  await queryClient.cancelQueries({ queryKey });
  queryClient.setQueryData<Account[]>(queryKey, (accounts) => {
    if (!accounts?.some(({ id }) => id === account.id)) return accounts && [...accounts, account];
    return accounts.map((other) => (other.id === account.id ? account : other));
  });
  queryClient.invalidateQueries({ queryKey });
}
