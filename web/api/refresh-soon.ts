import { hashKey, type QueryKey } from '@tanstack/react-query';
import { queryClient } from './query-client.ts';

const GATHER_MS = 200;

const waiting = new Set<string>();
const readings = new Map<string, Promise<void>>();

/**
 * Reads a family again, once for all that events made stale within 200 ms. The next reading waits for the last one:
 * under a stream of events a slow answer would otherwise be given up for a newer one, again and again.
 */
export function refreshSoon(queryKey: QueryKey): void {
  const family = hashKey(queryKey);
  if (waiting.has(family)) return;
  waiting.add(family);
  setTimeout(async () => {
    await readings.get(family);
    await firstReadings(queryKey);
    waiting.delete(family);
    readings.set(family, queryClient.invalidateQueries({ queryKey }));
  }, GATHER_MS);
}

/** What is being read for the first time can't be read anew before it is there. */
async function firstReadings(queryKey: QueryKey): Promise<void> {
  const queries = queryClient.getQueryCache().findAll({ queryKey, fetchStatus: 'fetching' });
  await Promise.allSettled(queries.map((query) => query.state.data === undefined && query.promise));
}
