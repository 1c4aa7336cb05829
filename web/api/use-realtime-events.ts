import { useEffect, useEffectEvent } from 'react';
import { io } from 'socket.io-client';
import { type RealtimeEvent, realtimeEventName } from '../../shared/realtime-event.ts';
import { realtimePath, webBasePath } from '../../shared/web-paths.ts';
import { outgoingSends } from '../sending/outgoing-sends.ts';
import { followsEvents } from './family-rules.ts';
import { takeEvent } from './live-events.ts';
import { queryClient, readFailedAgain } from './query-client.ts';
import { refreshSoon } from './refresh-soon.ts';

/** Keeps what the page shows in step with the server; used once, by the shell. */
export function useRealtimeEvents(onEvent?: (event: RealtimeEvent) => void): void {
  const handle = useEffectEvent((event: RealtimeEvent) => {
    onEvent?.(event);
    if (event.eventType === 'account.deleted' && event.accountId) {
      outgoingSends.removeAccount(event.accountId);
      queryClient.invalidateQueries();
    } else {
      takeEvent(event);
    }
  });

  useEffect(() => {
    const socket = io({ path: webBasePath + realtimePath });
    let isBack = false;
    socket.on('connect', () => {
      readMissed(isBack);
      isBack = true;
      readFailedAgain();
    });
    socket.on(realtimeEventName, handle);
    return () => {
      socket.disconnect();
    };
  }, []);
}

/** What has been asked for by now may have changed while no connection told of it. */
function readMissed(wasConnected: boolean): void {
  const queries = queryClient
    .getQueryCache()
    .findAll({ predicate: ({ queryKey }) => followsEvents(queryKey) });
  for (const { queryKey } of queries) {
    if (!wasConnected) refreshSoon(queryKey);
    else {
      // Waits for nothing: what was asked for over the lost connection may never be answered.
      queryClient.cancelQueries({ queryKey });
      queryClient.invalidateQueries({ queryKey });
    }
  }
}
