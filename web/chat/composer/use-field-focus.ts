import { useLayoutEffect, useRef } from 'react';

/**
 * Lets the user type on where they are, without a press on the field. `choice` is a new object each time that they open
 * the conversation to type in it.
 */
export function useFieldFocus(choice: object | undefined) {
  const field = useRef<HTMLTextAreaElement>(null);
  // Never in a conversation that opened by itself: what is being typed would go to another customer.
  useLayoutEffect(() => {
    if (!choice || !field.current) return;
    const end = field.current.value.length;
    field.current.focus({ preventScroll: true });
    // A field that is new on the page begins before what was typed earlier.
    field.current.setSelectionRange(end, end);
  }, [choice]);
  return field;
}
