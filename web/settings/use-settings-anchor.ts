import { type RefObject, useEffect } from 'react';
import { openFoldsAround } from '../ui/lead-to.ts';

/** How the user says that they want to be elsewhere. */
const moves = ['wheel', 'touchstart', 'pointerdown', 'keydown'];

/**
 * Brings the place that the address names into view, and opens every fold around it. What is read later may bring the
 * place, or push it away: it is brought back until the user moves on.
 */
export function useSettingsAnchor(page: RefObject<HTMLElement | null>, anchor: string): void {
  useEffect(() => {
    const id = decoded(anchor);
    const content = page.current?.firstElementChild;
    if (!id || !content) return;

    function bring() {
      const place = content?.querySelector(`#${CSS.escape(id)}`);
      if (!place) return;
      openFoldsAround(place);
      place.scrollIntoView({ block: 'start' });
    }

    let frame = 0;
    const bringSoon = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(bring);
    };
    const sizes = new ResizeObserver(bringSoon);
    // What comes into a closed fold changes no size.
    const arrivals = new MutationObserver(bringSoon);
    const stop = () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      arrivals.disconnect();
      for (const move of moves) window.removeEventListener(move, stop, true);
    };
    sizes.observe(content);
    arrivals.observe(content, { childList: true, subtree: true });
    for (const move of moves) window.addEventListener(move, stop, true);
    return stop;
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
