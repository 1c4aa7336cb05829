import type { QueryKey } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { io } from 'socket.io-client';
import { type RealtimeEvent, realtimeEventName } from '../../shared/realtime-event.ts';
import { realtimePath, webBasePath } from '../../shared/web-paths.ts';
import { outgoingSends } from '../sending/outgoing-sends.ts';
import { queryClient, readFailedAgain } from './query-client.ts';
import { queryKeys } from './query-keys.ts';
import { familiesAfter, liveFamilies } from './query-table.ts';
import { refreshSoon } from './refresh-soon.ts';

/** Keeps what the page shows in step with the server; used once, by the shell. */
export function useRealtimeEvents(onEvent?: (event: RealtimeEvent) => void): void {
  const handle = useEffectEvent((event: RealtimeEvent) => {
    onEvent?.(event);
    if (event.eventType === 'account.deleted' && event.accountId) {
      outgoingSends.removeAccount(event.accountId);
      queryClient.invalidateQueries();
      return;
    }
    for (const family of familiesAfter(event.eventType)) {
      const about = keyOfSubject(family, event);
      refreshSoon(about && !isShown(about) ? about : family);
    }
  });

  useEffect(() => {
    const socket = io({ path: webBasePath + realtimePath });
    let isBack = false;
    socket.on('connect', () => {
      // Any of them may have changed while no connection told of it.
      for (const family of liveFamilies()) {
        if (isBack) readAnew(family);
        else refreshSoon(family);
      }
      isBack = true;
      readFailedAgain();
    });
    socket.on(realtimeEventName, handle);
    return () => {
      socket.disconnect();
    };
  }, []);
}

/** Waits for nothing: what was asked for over the lost connection may never be answered. */
function readAnew(queryKey: QueryKey): void {
  queryClient.cancelQueries({ queryKey });
  queryClient.invalidateQueries({ queryKey });
}

/** Under which the page keeps the one list of a family that the event is about, where that can be told. */
function keyOfSubject([family]: QueryKey, { accountId, data }: RealtimeEvent): QueryKey | undefined {
  if (family === 'conversations' && accountId) return queryKeys.conversations(accountId);
  const conversationId = data && 'conversationId' in data && data.conversationId;
  return family === 'messages' && conversationId ? queryKeys.messages(conversationId) : undefined;
}

/** What is not shown is only marked, and read when it is opened. */
function isShown(queryKey: QueryKey): boolean {
  return queryClient.getQueryCache().findAll({ queryKey, type: 'active' }).length > 0;
}
