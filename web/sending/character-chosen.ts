const LOOK_AGAIN_MS = 50;

/** Where a Chinese character is being chosen. */
let field: EventTarget | null = null;
window.addEventListener('compositionstart', ({ target }) => {
  field = target;
});
window.addEventListener('compositionend', () => {
  field = null;
});

/**
 * Waits until no character is being chosen: a text that changes under the input method keeps half-typed letters. A field
 * that has left the page tells of no end.
 */
export async function characterChosen(): Promise<void> {
  while (field !== null && field === document.activeElement) {
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
}
