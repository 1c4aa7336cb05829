import type { QueryKey } from '@tanstack/react-query';
import { gatherMsOf, type RefreshGroup } from './family-rules.ts';
import { queryClient } from './query-client.ts';
import { familiesIn } from './query-table.ts';
import { refreshSoon } from './refresh-soon.ts';

/** A server that hangs keeps nobody in a window. */
const LONGEST_WAIT_MS = 5000;

/**
 * Has all that a write made stale read again. A screen names the group that it wrote to, never a list of its own, and
 * hands it to its mutation: `onSettled: refreshModels`.
 */
function refresh(group: RefreshGroup): () => Promise<void> {
  return async () => {
    const families = familiesIn(group);
    // By the keys that events make old: those that tell of the write wait with it.
    const slow = families.filter(gatherMsOf).flatMap((queryKey) => queryClient.getQueriesData({ queryKey }));
    for (const [queryKey] of slow) refreshSoon(queryKey, gatherMsOf(queryKey));
    const others = families.filter((queryKey) => !gatherMsOf(queryKey));
    const limit = new Promise<void>((resolve) => setTimeout(resolve, LONGEST_WAIT_MS));
    await Promise.race([Promise.all(others.map(readAgain)), limit]);
  };
}

async function readAgain(queryKey: QueryKey): Promise<void> {
  const isUnread =
    queryClient.isFetching({ queryKey, predicate: ({ state }) => state.data === undefined }) > 0;
  await queryClient.invalidateQueries({ queryKey });
  // A first reading can't be begun anew before it has ended, and may be older than the write.
  if (isUnread) await queryClient.invalidateQueries({ queryKey });
}

/** Next steps, tasks, stages, names and sales of customers, wherever they show. */
export const refreshCustomerWork = refresh('customerWork');

/** What was noted of deals, where it is noted. */
export const refreshSales = refresh('sales');

/** Products, wherever they are listed or chosen. */
export const refreshProducts = refresh('products');

/** All that a price is worked out from, and the prices. */
export const refreshPricing = refresh('pricing');

/** Quotations that are being written, after every save. */
export const refreshQuotationDrafts = refresh('quotationDrafts');

/** Trade documents and the messages that carry them, wherever they show. */
export const refreshDocuments = refresh('documents');

export const refreshModels = refresh('models');

/** What the owner knows, wherever it is listed, named or cited. */
export const refreshKnowledge = refresh('knowledge');

/** What AI reception does, in the settings and in the chat. */
export const refreshReception = refresh('reception');
