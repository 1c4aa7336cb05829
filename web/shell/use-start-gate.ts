import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { START_DELAYED } from '../../shared/runtime/start-delay.ts';
import { useAccounts } from '../api/queries.ts';
import { readFailedAgain } from '../api/query-client.ts';
import { queries } from '../api/query-table.ts';
import { ApiError } from '../api/request.ts';

const START_LIMIT_MS = 15_000;

export type StartState = 'loading' | 'failed' | 'ready';

/** Waits for the API server, which may still be starting, and for the accounts. Once open, the gate stays open. */
export function useStartGate(): { state: StartState; delay: string | undefined; retry: () => void } {
  const [state, setState] = useState<StartState>('loading');
  const [attempt, setAttempt] = useState(0);
  const isWaiting = state === 'loading';
  // With the attempt in its name, no answer to an earlier one counts.
  const server = useQuery({
    ...queries.startup(attempt),
    enabled: isWaiting,
    refetchInterval: 1000,
    refetchIntervalInBackground: true,
    retry: false,
  });
  const { isSuccess: hasAccounts } = useAccounts();
  const isServerReady = server.isSuccess && server.data.ready;
  /** What the server has to wait for. However long it takes, nothing has failed. */
  const [delay, setDelay] = useState<string>();
  const isDelayed = delay !== undefined;

  if (isWaiting && isServerReady && hasAccounts) setState('ready');
  // While it asks again, the query has forgotten its last error.
  const answer =
    server.error instanceof ApiError && server.error.code === START_DELAYED ? server.error : null;
  if (!server.isFetching && delay !== answer?.message) setDelay(answer?.message);

  useEffect(() => {
    if (isServerReady) readFailedAgain();
  }, [isServerReady, server.dataUpdatedAt]);

  useEffect(() => {
    if (!isWaiting || isDelayed) return;
    const timer = setTimeout(() => setState('failed'), START_LIMIT_MS);
    return () => clearTimeout(timer);
  }, [isWaiting, isDelayed, attempt]);

  function retry() {
    setAttempt(attempt + 1);
    setState('loading');
  }

  return { state, delay, retry };
}
