import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { DataBridge } from '../../shared/data-safety/data-bridge.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';

declare global {
  interface Window {
    /** Absent in a plain browser, which may not work on the computer's files. */
    vornData?: DataBridge;
  }
}

/** The user's backups, as the desktop program knows them. Never read in a plain browser. */
export function useDataSafetyStatus() {
  const bridge = window.vornData;

  useEffect(
    () =>
      bridge?.onProgress(({ percent }) => {
        // An operation has ended, perhaps one that another page has begun.
        if (percent === 0 || percent === 100) refreshDataSafety();
      }),
    [bridge],
  );

  return useQuery({
    ...queries.dataSafety,
    queryFn: async () => accepted(await bridge?.status()),
    enabled: bridge !== undefined,
    refetchInterval: usePolling(30_000),
  });
}

export function refreshDataSafety(): Promise<void> {
  return queryClient.invalidateQueries({ queryKey: queryKeys.dataSafety });
}

/** The program answers a failure with its text. */
export function accepted<Answer extends object>(answer: Answer | { error: string } | undefined): Answer {
  if (!answer) throw new Error('操作失败');
  if ('error' in answer) throw new Error(answer.error || '操作失败');
  return answer;
}
