import { openFoldsAround } from './lead-to.ts';

/** How the user says that they want to be elsewhere. */
const moves = ['wheel', 'touchstart', 'pointerdown', 'keydown'];

/**
 * Brings a place in the content to the top, and opens every fold around it. What is read later may bring the place, or
 * push it away: it is brought back until the user moves on. Gives the function that ends it.
 */
export function keepInSight(content: Element, find: () => Element | null): () => void {
  function bring() {
    const place = find();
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
}
