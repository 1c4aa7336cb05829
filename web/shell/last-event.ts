import { useSyncExternalStore } from 'react';
import type { RealtimeEvent } from '../../shared/realtime-event.ts';

// Kept beside the shell's state: a thousand events a second must not draw the whole page a thousand times.

let lastEvent: RealtimeEvent | undefined;
const listeners = new Set<() => void>();

export function rememberEvent(event: RealtimeEvent): void {
  lastEvent = event;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The last thing that the server told of. */
export function useLastEvent(): RealtimeEvent | undefined {
  return useSyncExternalStore(subscribe, () => lastEvent);
}
