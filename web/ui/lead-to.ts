/** Opens every fold around the place. */
export function openFoldsAround(place: Element): void {
  for (let fold = place.closest('details'); fold; fold = outerFold(fold)) fold.open = true;
}

function outerFold(fold: HTMLDetailsElement): HTMLDetailsElement | null {
  return fold.parentElement?.closest('details') ?? null;
}

const controls = 'input, select, textarea';

/** Shows the place, wherever it is folded away, with the cursor in its first field. */
export function leadTo(place: Element | null | undefined, block: ScrollLogicalPosition = 'center'): void {
  if (!place) return;
  openFoldsAround(place);
  place.scrollIntoView({ block });
  const control = place.matches(controls) ? place : place.querySelector(controls);
  if (control instanceof HTMLElement) control.focus({ preventScroll: true });
}
