import type { RefreshGroup } from './family-rules.ts';
import { queryClient } from './query-client.ts';
import { familiesIn } from './query-table.ts';
import { refreshSoon } from './refresh-soon.ts';

/**
 * Has all that a write made stale read again. A screen names the group that it wrote to, never a list of its own, and
 * hands it to its mutation: `onSettled: refreshModels`.
 */
function refresh(group: RefreshGroup): () => Promise<void> {
  return async () => {
    await Promise.all(familiesIn(group).map((queryKey) => queryClient.invalidateQueries({ queryKey })));
  };
}

/** Next steps, tasks, stages, names and sales of customers, wherever they show. */
export const refreshCustomerWork = refresh('customerWork');

/** The same for a change of which the server tells as well: one reading does for both. */
export function refreshCustomerWorkSoon(): void {
  for (const family of familiesIn('customerWork')) refreshSoon(family);
}

/** Products, wherever they are listed or chosen. */
export const refreshProducts = refresh('products');

export const refreshModels = refresh('models');
