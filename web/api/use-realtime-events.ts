import { useEffect, useEffectEvent } from 'react';
import { io } from 'socket.io-client';
import {
  type RealtimeEvent,
  realtimeEventName,
  recentEventsName,
  type ToldEvent,
} from '../../shared/realtime-event.ts';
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
    // Begun with requests, as is usual, a connection is cut when the server is busy while it changes to a socket.
    const socket = io({
      path: webBasePath + realtimePath,
      transports: ['websocket', 'polling'],
      tryAllTransports: true,
    });
    let lastId: string | undefined;
    socket.on(realtimeEventName, (event: RealtimeEvent) => {
      lastId = event.eventId;
      handle(event);
    });
    socket.on(recentEventsName, (recent: ToldEvent[]) => {
      const missed = missedEvents(recent, lastId);
      if (lastId) readUnansweredAgain();
      if (missed) for (const event of missed) handle(event);
      else readAgain();
      lastId = recent.at(-1)?.id;
      readFailedAgain();
    });
    return () => {
      socket.disconnect();
    };
  }, []);
}

/**
 * What the server has told since the last event that the page heard of, or since it was opened: what it has asked for by now
 * may be older. Nothing when the server no longer knows.
 */
function missedEvents(recent: readonly ToldEvent[], lastId: string | undefined): RealtimeEvent[] | undefined {
  const last = lastId
    ? recent.findIndex(({ id }) => id === lastId)
    : recent.findLastIndex(({ agoMs }) => agoMs > performance.now());
  return last < 0 ? undefined : recent.slice(last + 1).flatMap(({ event }) => event ?? []);
}

/** What was asked for over the lost connection may never be answered. */
function readUnansweredAgain(): void {
  for (const { queryKey, state } of followers()) {
    if (state.fetchStatus !== 'fetching') continue;
    queryClient.cancelQueries({ queryKey });
    queryClient.invalidateQueries({ queryKey });
  }
}

function readAgain(): void {
  for (const { queryKey } of followers()) refreshSoon(queryKey);
}

const followers = () =>
  queryClient.getQueryCache().findAll({ predicate: ({ queryKey }) => followsEvents(queryKey) });
