import { useIsMutating, useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { apiClient } from '../api/api-client.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { requestDeviceHistory } from './device-history.ts';

export type DeviceRequests = ReturnType<typeof useDeviceRequests>;

const requesting = ['request-device-history'];
const refreshTasks = () => queryClient.invalidateQueries({ queryKey: queryKeys.historyTasks });

/** What the phone of one account is asked for, and what came of it. */
export function useDeviceRequests() {
  const [chosenIds, setChosenIds] = useState<readonly string[]>([]);
  const isRequesting = useIsMutating({ mutationKey: requesting }) > 0;
  const request = useMutation({
    mutationKey: requesting,
    mutationFn: ({ accountId, ids }: { accountId: string; ids?: readonly string[] }) =>
      requestDeviceHistory(accountId, ids),
    onSettled: refreshTasks,
  });
  const cancel = useMutation({ mutationFn: apiClient.cancelHistorySync, onSettled: refreshTasks });
  return { chosenIds, setChosenIds, request, isRequesting, cancel };
}
