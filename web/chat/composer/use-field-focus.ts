import { useLayoutEffect, useRef } from 'react';

/**
 * Lets the user type on where they are, without a press on the field. `choice` is a new object each time that they open
 * the conversation to type in it.
 */
export function useFieldFocus(choice: object | undefined, inFlight: boolean) {
  const field = useRef<HTMLTextAreaElement>(null);
  /** Whether the user has typed since the field was locked; undefined while it is not. */
  const hasTypedOn = useRef<boolean>(undefined);

  // Never in a conversation that opened by itself: what is being typed would go to another customer.
  useLayoutEffect(() => {
    if (choice) field.current?.focus({ preventScroll: true });
  }, [choice]);

  // The field is locked while its text is sent, which takes the focus from it. Who typed on meanwhile must not get it
  // back: the rest of "USD 14.20" would go out as "4.20".
  useLayoutEffect(() => {
    if (!inFlight) {
      const isFree = document.activeElement === null || document.activeElement === document.body;
      if (hasTypedOn.current === false && isFree) field.current?.focus({ preventScroll: true });
      hasTypedOn.current = undefined;
      return;
    }
    hasTypedOn.current = false;
    const note = ({ key }: KeyboardEvent) => {
      if (key.length === 1) hasTypedOn.current = true;
    };
    window.addEventListener('keydown', note);
    return () => window.removeEventListener('keydown', note);
  }, [inFlight]);

  return field;
}
