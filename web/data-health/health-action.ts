import type { DataHealthAction } from '../../shared/data-health/check-data.ts';
import type { Shell } from '../shell/shell-context.ts';
import { setHealthFilter } from './use-health-filter.ts';

/** Leads to where a gap in the data is filled, with the records that have it. */
export function openHealthAction(
  { openQuotes, openSettings }: Pick<Shell, 'openQuotes' | 'openSettings'>,
  { kind, filter = '' }: DataHealthAction,
): void {
  const places: Record<DataHealthAction['kind'], () => boolean> = {
    products: () => openQuotes('products'),
    documents: () => openQuotes('documents'),
    contacts: () => openSettings('accounts', 'health-customers'),
    lanes: () => openSettings('profile', 'ocean'),
    backup: () => openSettings('diagnostics', 'backup'),
  };
  if (places[kind]()) setHealthFilter(filter);
}
