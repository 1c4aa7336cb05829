import { type SyntheticEvent, useEffect, useState } from 'react';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/**
 * What keeps the form from being sent, said by the field itself: the browser would say it in a bubble of its own. The
 * handlers belong around the control.
 */
export function useRefusal() {
  const [refused, setRefused] = useState<{ control: Control; words: string }>();

  // A form may fill the field by itself, as when a service is picked whose address is known.
  useEffect(() => {
    if (refused?.control.validity.valid) setRefused(undefined);
  });

  return {
    refusal: refused?.words,
    handlers: {
      onInvalidCapture(event: SyntheticEvent) {
        event.preventDefault();
        const control = event.target as Control;
        setRefused({ control, words: wordsFor(control) });
        // With its bubble the browser also leaves out to lead there.
        if (control === firstRefused(control.form)) control.focus();
      },
      onInput: () => setRefused(undefined),
    },
  };
}

function firstRefused(form: HTMLFormElement | null): Element | null | undefined {
  return form?.querySelector(':is(input, select, textarea):invalid');
}

/** A control that wants a certain form says so in its title. */
function wordsFor({ validity, title, type, validationMessage }: Control): string {
  if (validity.valueMissing) return type.startsWith('select') ? '请选择一项' : '请填写此项';
  if (title && !validity.customError) return title;
  return validity.typeMismatch && type === 'url'
    ? '请填写完整地址，例如 https://example.com'
    : validationMessage;
}
