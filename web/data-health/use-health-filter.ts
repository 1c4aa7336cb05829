import { useSyncExternalStore } from 'react';

const addressed = () => new URL(location.href).searchParams.get('health') ?? '';

/** Which gap in the data the address asks to show, so that a step back shows it again; empty for none. */
export function useHealthFilter(): string {
  return useSyncExternalStore(subscribe, addressed);
}

export function setHealthFilter(filter: string): void {
  const url = new URL(location.href);
  if (filter) url.searchParams.set('health', filter);
  else url.searchParams.delete('health');
  history.replaceState(history.state, '', url);
  window.dispatchEvent(new Event(changed));
}

export const clearHealthFilter = () => setHealthFilter('');

const changed = 'vorn:health-filter-changed';

function subscribe(onChange: () => void): () => void {
  const events = ['popstate', changed];
  for (const event of events) window.addEventListener(event, onChange);
  return () => {
    for (const event of events) window.removeEventListener(event, onChange);
  };
}
