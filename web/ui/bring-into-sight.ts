import { isFocusLost, lastFocusPlace, wayBackTo } from './focus-place.ts';

/** For what comes as the answer to a press and stands below it, where a small window ends. */
export function bringIntoSight(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' });
}

/**
 * For a question that opens on the screen itself: it is read out, its answers are the next press of Tab away, and the
 * focus goes back with it.
 */
export function askInPlace(question: HTMLElement | null) {
  if (!question) return;
  const opener = lastFocusPlace();
  bringIntoSight(question);
  question.tabIndex = -1;
  question.focus({ preventScroll: true });
  return () => queueMicrotask(() => isFocusLost() && wayBackTo(opener)?.focus({ preventScroll: true }));
}
