import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { SERVER_STARTING, START_DELAYED } from '../../shared/runtime/start-delay.ts';
import { useAccounts } from '../api/queries.ts';
import { readFailedAgain } from '../api/query-client.ts';
import { queries } from '../api/query-table.ts';
import { ApiError, isRefusedAs } from '../api/request.ts';

/** For a server that nothing is heard of. */
const START_LIMIT_MS = 15_000;

export type StartState = 'loading' | 'failed' | 'ready';

/**
 * Waits for the API server, which may still be starting, and for the accounts. Also after a failure it opens as soon as
 * both are there. Once open, the gate stays open.
 */
export function useStartGate() {
  const [state, setState] = useState<StartState>('loading');
  const [attempt, setAttempt] = useState(0);
  // With the attempt in its name, no answer to an earlier one counts.
  const server = useQuery({
    ...queries.startup(attempt),
    enabled: state !== 'ready',
    refetchInterval: 1000,
    refetchIntervalInBackground: true,
    retry: false,
  });
  const { isSuccess: hasAccounts, error: refusal } = useAccounts();
  const isServerReady = server.isSuccess && server.data.ready;
  /** The server's word that it is starting. However long it takes, nothing has failed. */
  const [word, setWord] = useState<ApiError>();
  const isStarting = word !== undefined;

  if (state !== 'ready' && isServerReady && hasAccounts) setState('ready');
  // While it asks again, the query has forgotten its last error.
  const newWord = isWordOfStart(server.error) ? server.error : undefined;
  if (!server.isFetching && word !== newWord) setWord(newWord);
  if (state === 'failed' && isStarting) setState('loading');

  useEffect(() => {
    if (isServerReady) readFailedAgain();
  }, [isServerReady, server.dataUpdatedAt]);

  useEffect(() => {
    if (state !== 'loading' || isStarting) return;
    const timer = setTimeout(() => setState('failed'), START_LIMIT_MS);
    return () => clearTimeout(timer);
  }, [state, isStarting, attempt]);

  function retry() {
    setAttempt(attempt + 1);
    setState('loading');
  }

  return {
    state,
    delay: word?.code === START_DELAYED ? word.message : undefined,
    /** Of a server that is there, and wants to know who the user is. */
    loginRefusal: isLoginRefusal(refusal) ? refusal.message : undefined,
    retry,
  };
}

function isWordOfStart(error: unknown): error is ApiError {
  return isRefusedAs(error, SERVER_STARTING, START_DELAYED);
}

function isLoginRefusal(error: unknown): error is ApiError {
  return error instanceof ApiError && (error.status === 401 || error.code === 'CRM_AUTH_NOT_CONFIGURED');
}
