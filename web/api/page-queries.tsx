import { QueryClient, QueryClientContext } from '@tanstack/react-query';
import { type ReactNode, useContext } from 'react';
import { PageActiveContext } from '../ui/page-active.ts';
import { queryClient } from './query-client.ts';

/** Gives a hidden page what was read already, and asks for nothing. */
class RestingQueryClient extends QueryClient {
  override defaultQueryOptions: QueryClient['defaultQueryOptions'] = (options) => {
    const complete = super.defaultQueryOptions(options);
    // Options that were complete before come from the page as it is shown again.
    return '_defaulted' in options ? complete : { ...complete, enabled: false };
  };
}

const restingClient = new RestingQueryClient({
  queryCache: queryClient.getQueryCache(),
  mutationCache: queryClient.getMutationCache(),
  defaultOptions: queryClient.getDefaultOptions(),
});

/** Lets the queries of a page rest while it is hidden; shown again, they read at once what has changed. */
export function PageQueries({ children }: { children: ReactNode }) {
  const isShown = useContext(PageActiveContext);
  return <QueryClientContext value={isShown ? queryClient : restingClient}>{children}</QueryClientContext>;
}
