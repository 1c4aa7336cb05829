import type { QueryKey } from '@tanstack/react-query';
import { queryClient } from './query-client.ts';
import { refreshSoon } from './refresh-soon.ts';

/**
 * What a write makes stale. A screen names the group that it wrote to, never a list of its own, and hands it to its
 * mutation: `onSettled: refreshModels`.
 */
function group(...families: QueryKey[]): () => Promise<void> {
  return async () => {
    await Promise.all(families.map((queryKey) => queryClient.invalidateQueries({ queryKey })));
  };
}

const customerWork = [
  ['conversations'],
  ['contacts'],
  ['crm-contacts'],
  ['intelligence'],
  ['client-panel'],
  ['customer-sales'],
  ['crm-customers'],
  ['crm-customer'],
  ['crm-customer-timeline'],
  ['crm-overview'],
  ['today-coach'],
];

/** Next steps, tasks, stages, names and sales of customers, wherever they show. */
export const refreshCustomerWork = group(...customerWork);

/** The same for a change of which the server tells as well: one reading does for both. */
export function refreshCustomerWorkSoon(): void {
  for (const family of customerWork) refreshSoon(family);
}

export const refreshModels = group(
  ['ai-providers'],
  ['ai-default-provider'],
  ['translation-preference'],
  ['product-intake-providers'],
);
