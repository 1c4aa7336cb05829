import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { DataProgress } from '../../shared/data-safety/data-bridge.ts';
import { queryClient } from '../api/query-client.ts';
import { accepted, refreshDataSafety } from './use-data-safety-status.ts';

type Answer<Result> = Result | { canceled: true } | { error: string };

export const backupCanceled = '备份已取消，还没有生成新的备份';

/** Runs one operation of the desktop program at a time, and tells how it goes. */
export function useDataOperation() {
  const [progress, setProgress] = useState<DataProgress>();
  const [note, setNote] = useState('');
  useEffect(() => window.vornData?.onProgress(setProgress), []);

  const { mutate, isPending, error } = useMutation({ mutationFn: (work: () => Promise<void>) => work() });

  /** A cancelled choice changes nothing. Who expects something of it is told so. */
  function run<Result extends object>(
    operation: () => Promise<Answer<Result>>,
    followUp?: (result: Result) => unknown,
    canceled = '',
  ): void {
    setProgress(undefined);
    setNote('');
    mutate(async () => {
      const result = accepted(await operation());
      if ('canceled' in result) {
        setNote(canceled);
        return;
      }
      await followUp?.(result);
      await refreshDataSafety();
      // The server was away meanwhile. After a restore it stays away until the program has started anew.
      if ('restartRequired' in result && !result.restartRequired) queryClient.invalidateQueries();
    });
  }

  return { run, isBusy: isPending, error, progress, note };
}
