import { type RefObject, useLayoutEffect, useRef } from 'react';

/** Fields that are switched off during a save lose the cursor: it returns to where the user was typing. */
export function useKeptFocus(form: RefObject<HTMLElement | null>, busy: boolean): void {
  const focused = useRef<Element>(null);

  // Before the browser takes the focus from what was switched off, which it does after this frame.
  useLayoutEffect(() => {
    if (busy) {
      focused.current = document.activeElement;
      return;
    }
    const control = focused.current;
    focused.current = null;
    const isFree = document.activeElement === document.body || document.activeElement === control;
    if (isFree && control instanceof HTMLElement && form.current?.contains(control)) {
      control.focus({ preventScroll: true });
    }
  }, [form, busy]);
}
