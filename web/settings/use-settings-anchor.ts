import { type RefObject, useEffect } from 'react';

const LOOK_EVERY_MS = 100;
const LOOKS = 61;

/**
 * Brings the place that the address names into view, as soon as it is there: its section may still be loading. Every
 * fold around it is opened.
 */
export function useSettingsAnchor(page: RefObject<HTMLElement | null>, anchor: string): void {
  useEffect(() => {
    const id = decoded(anchor);
    if (!id) return;
    let looks = 0;
    const timer = setInterval(() => {
      const place = page.current?.querySelector(`#${CSS.escape(id)}`);
      looks += 1;
      if (place || looks === LOOKS) clearInterval(timer);
      if (!place) return;
      for (let fold = place.closest('details'); fold; fold = outerFold(fold)) fold.open = true;
      place.scrollIntoView({ block: 'start' });
    }, LOOK_EVERY_MS);
    return () => clearInterval(timer);
  }, [page, anchor]);
}

function outerFold(fold: HTMLDetailsElement): HTMLDetailsElement | null {
  return fold.parentElement?.closest('details') ?? null;
}

/** Nothing for what was never a hash of ours. */
function decoded(anchor: string): string | undefined {
  try {
    return decodeURIComponent(anchor);
  } catch {
    return undefined;
  }
}
