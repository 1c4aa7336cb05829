import { notifyManager, QueryClient } from '@tanstack/react-query';

// Otherwise the page learns a moment later that a request runs, and the second click of a double click sends it again.
notifyManager.setScheduler(queueMicrotask);

/** What the page has read from the server, kept under the keys of `queryKeys`. */
export const queryClient = new QueryClient({
  defaultOptions: {
    // The API server runs on this computer: it answers without the internet, too.
    queries: { staleTime: 3000, retry: 1, networkMode: 'always' },
    mutations: { retry: false, networkMode: 'always' },
  },
});

/**
 * For when the server is there again: what a screen shows and could not read would wait for its next turn. What costs
 * money waits for the user.
 */
export function readFailedAgain(): void {
  queryClient.refetchQueries(
    { type: 'active', predicate: ({ state, meta }) => state.status === 'error' && !meta?.costsMoney },
    { cancelRefetch: false },
  );
}
