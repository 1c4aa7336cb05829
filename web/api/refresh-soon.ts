import { hashKey, type QueryKey } from '@tanstack/react-query';
import { queryClient } from './query-client.ts';

const GATHER_MS = 200;
/** The open chat comes first: the server may need long for the lists, and does one thing after another. */
const GATHER_MESSAGES_MS = 150;
/** The longest rest: an answer that took a minute says that the server was away, not that it had much to read. */
const LONGEST_REST_MS = 2000;

const waiting = new Set<string>();
const readings = new Map<string, Promise<void>>();

/**
 * Reads a family again, once for all that makes it stale within `gatherMs`. The next reading waits for the last one:
 * under a stream of events a slow answer would otherwise be given up for a newer one, again and again.
 */
export function refreshSoon(queryKey: QueryKey, gatherMs = GATHER_MS): void {
  const family = hashKey(queryKey);
  if (waiting.has(family)) return;
  waiting.add(family);
  const waitMs = queryKey[0] === 'messages' ? GATHER_MESSAGES_MS : gatherMs;
  setTimeout(async () => {
    await readings.get(family);
    await runningReadings(queryKey);
    waiting.delete(family);
    readings.set(family, readAndRest(queryKey));
  }, waitMs);
}

/** Those that somebody else began. They may be older than the event, but give the user something to see. */
async function runningReadings(queryKey: QueryKey): Promise<void> {
  const queries = queryClient.getQueryCache().findAll({ queryKey, fetchStatus: 'fetching' });
  if (queries.length === 0) return;
  await Promise.allSettled(queries.map(({ promise }) => promise));
  // Meanwhile the user may have opened something: a first reading can't be begun anew before it has ended.
  await runningReadings(queryKey);
}

/** A long list keeps the server from everything else, so it gets as much time for that. */
async function readAndRest(queryKey: QueryKey): Promise<void> {
  const startedAt = performance.now();
  await queryClient.invalidateQueries({ queryKey });
  const tookMs = performance.now() - startedAt;
  await new Promise((resolve) => setTimeout(resolve, Math.min(tookMs, LONGEST_REST_MS)));
}
