import { useContext } from 'react';
import { PageActiveContext } from '../ui/page-active.ts';

/** For the `refetchInterval` of a query: its page asks again and again, but only while it is shown. */
export function usePolling(milliseconds: number): number | false {
  return useContext(PageActiveContext) && milliseconds;
}
