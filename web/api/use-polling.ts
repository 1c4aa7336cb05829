import type { Query } from '@tanstack/react-query';
import { useContext } from 'react';
import { PageActiveContext } from '../ui/page-active.ts';

/** To take in a list of thousands holds up the user's typing, and events tell of what changes in it. */
const REST_FOR_EACH_ROW_MS = 30;

/** For the `refetchInterval` of a query: its page asks again and again, but only while it is shown. */
export function usePolling(milliseconds: number) {
  const isShown = useContext(PageActiveContext);
  return ({ state }: Pick<Query, 'state'>): number | false => {
    if (!isShown) return false;
    const { data, fetchStatus, dataUpdatedAt, errorUpdatedAt } = state;
    const rows = Array.isArray(data) ? data.length : 0;
    const restMs = Math.max(milliseconds, rows * REST_FOR_EACH_ROW_MS);
    if (fetchStatus === 'fetching') return restMs;
    // This is asked after each event that changed the data: counted from then, the next reading would never come.
    // After the clock was set back, the last reading lies ahead.
    const restedMs = Math.max(0, Date.now() - Math.max(dataUpdatedAt, errorUpdatedAt));
    return Math.max(1000, restMs - restedMs);
  };
}
