import { useSyncExternalStore } from 'react';

const addressed = () => new URL(location.href).searchParams.get('health') ?? '';

/** Which gap in the data the address asks to show, so that a step back shows it again; empty for none. */
export function useHealthFilter(): string {
  return useSyncExternalStore(subscribe, addressed);
}

export function clearHealthFilter(): void {
  const url = new URL(location.href);
  url.searchParams.delete('health');
  history.replaceState(history.state, '', url);
  window.dispatchEvent(new Event(cleared));
}

const cleared = 'vorn:health-filter-cleared';

function subscribe(onChange: () => void): () => void {
  const events = ['popstate', cleared];
  for (const event of events) window.addEventListener(event, onChange);
  return () => {
    for (const event of events) window.removeEventListener(event, onChange);
  };
}
