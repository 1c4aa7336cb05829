import { type RefObject, useEffect } from 'react';
import { keepInSight } from '../ui/keep-in-sight.ts';

/** Leads to the place that the address names. */
export function useSettingsAnchor(page: RefObject<HTMLElement | null>, anchor: string): void {
  useEffect(() => {
    const id = decoded(anchor);
    const content = page.current?.firstElementChild;
    if (id && content) return keepInSight(content, () => content.querySelector(`#${CSS.escape(id)}`));
  }, [page, anchor]);
}

/** Nothing for what was never a hash of ours. */
function decoded(anchor: string): string {
  try {
    return decodeURIComponent(anchor);
  } catch {
    return '';
  }
}
