import type { Dismissals } from '../../../../shared/coach/today.ts';
import { readStored, tryStorage, writeStored } from '../../../browser-storage.ts';

const storageKey = (ownerScope: string) => `vorn.today-work:${ownerScope}`;

export function readDismissals(ownerScope: string): Dismissals | null {
  const stored: unknown = tryStorage(() => JSON.parse(readStored(storageKey(ownerScope)) ?? 'null'));
  const { day, ids } = Object(stored);
  const isList = Array.isArray(ids) && ids.every((id) => typeof id === 'string');
  return typeof day === 'string' && isList ? { day, ids } : null;
}

/** Tells when another tab has put something away. Gives the way to end that. */
export function followDismissals(ownerScope: string, onChange: () => void): () => void {
  const listen = ({ key }: StorageEvent) => key === storageKey(ownerScope) && onChange();
  window.addEventListener('storage', listen);
  return () => window.removeEventListener('storage', listen);
}

export function writeDismissals(ownerScope: string, dismissals: Dismissals): void {
  writeStored(storageKey(ownerScope), JSON.stringify(dismissals));
}
