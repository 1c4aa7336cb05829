import { useMutation, useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { AccountRemovalRequest } from '../../../shared/accounts/account-removal.ts';
import type { Account } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { useAccounts } from '../../api/queries.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { isOutcomeUnknown, RepeatableRequest } from '../../api/repeatable-request.ts';
import { isRefusedAs } from '../../api/request.ts';
import { outgoingSends } from '../../sending/outgoing-sends.ts';

/** After these the user has to look at the account anew before it can go. */
const changedCodes = [
  'ACCOUNT_DELETE_CHANGED',
  'ACCOUNT_ROUTING_CONFIRM',
  'ACCOUNT_ROUTING_SHARED',
  'ACCOUNT_DELETE_RESTORED',
] as const;

interface RemovalHandlers {
  onRemoved: (isCleanupPending: boolean) => void;
  /** What the user was shown of the account is no longer true. */
  onChanged: () => void;
}

/** Counts what goes with an account, and removes it once, however often an answer is lost. */
export function useAccountRemoval(accountId: string, { onRemoved, onChanged }: RemovalHandlers) {
  const [request] = useState(() => new RepeatableRequest());
  const impact = useQuery({
    ...queries.accountRemovalImpact(accountId),
    retry: false,
    // Stays as the user confirms it, also when the account's own removal has everything read again.
    staleTime: 'static',
    gcTime: 0,
  });
  const counts = impact.isFetching || impact.error ? undefined : impact.data;

  const removal = useMutation({
    mutationFn: (body: AccountRemovalRequest) => apiClient.removeLocalAccount(accountId, body),
    onSuccess({ cleanupPending }) {
      outgoingSends.removeAccount(accountId);
      queryClient.setQueryData<Account[]>(queryKeys.accounts, (all) =>
        all?.filter(({ id }) => id !== accountId),
      );
      queryClient.invalidateQueries();
      onRemoved(cleanupPending);
    },
    onError(error) {
      if (!isRefusedAs(error, ...changedCodes)) return;
      request.forget();
      impact.refetch();
      onChanged();
    },
  });

  /** The account may be gone although the request failed. */
  const isUnknown = isOutcomeUnknown(removal.error) || isRefusedAs(removal.error, 'ACCOUNT_DELETE_BUSY');
  const { data: accounts } = useAccounts();
  const isGone = accounts?.every(({ id }) => id !== accountId) ?? false;
  // The answer was lost, but not the news.
  useEffect(() => {
    if (isUnknown && isGone) onRemoved(false);
  }, [isUnknown, isGone]);

  return {
    impact,
    /** Absent while they are read. */
    counts,
    error: removal.error,
    submittedAt: removal.submittedAt,
    isPending: removal.isPending,
    isUnknown,
    remove(confirmation: string, removeRoutingRules: boolean) {
      if (!counts) return;
      const content = { confirmation, impactToken: counts.impactToken, removeRoutingRules };
      removal.mutate({ ...content, acknowledged: true, requestId: request.idFor(content) });
    },
    /** Asks for the same removal again; the server answers with what became of it. */
    repeat() {
      if (removal.variables) removal.mutate(removal.variables);
    },
  };
}
