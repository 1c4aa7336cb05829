import {
  type ChangeEvent,
  type FocusEvent,
  type RefObject,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';

/**
 * What somebody types stands in the field as it is, whatever the form makes of it: the next key belongs behind what they
 * see. It stays until they leave the field, or until the form has another value.
 */
export function useTyped(value: unknown) {
  const [typed, setTyped] = useState<{ text: string }>();
  // What the form made of the last key.
  const made = useMemo(() => value, [typed]);
  return {
    typed: made === value ? typed?.text : undefined,
    keep: (text: string) => setTyped({ text }),
    leave({ target }: FocusEvent) {
      // Who copies something in another window comes back to the field.
      if (document.activeElement !== target) setTyped(undefined);
    },
  };
}

export interface Typed<Control> {
  ref?: RefObject<Control | null>;
  value?: string | undefined;
  /** Counts while the field is empty, and stands there once nobody types. */
  usual?: string;
  placeholder?: string | undefined;
  maxLength?: number | undefined;
  onChange?: (event: ChangeEvent<Control>) => void;
  onBlur?: (event: FocusEvent<Control>) => void;
}

/** The properties of a control that somebody types in. */
export function useTypedControl<Control extends HTMLInputElement | HTMLTextAreaElement, Others>({
  ref,
  value,
  usual,
  placeholder,
  maxLength = Infinity,
  onChange,
  onBlur,
  ...others
}: Typed<Control> & Others) {
  const own = useRef<Control>(null);
  const control = ref ?? own;
  const { typed, keep, leave } = useTyped(value);
  const text = value === undefined ? value : (typed ?? (value || usual || ''));
  const isTooLong = (field: Control) => field.value.trim().length > maxLength;

  useLayoutEffect(() => {
    const { current } = control;
    if (!current) return;
    if (text !== undefined && current.value !== text) current.value = text;
    if (!isTooLong(current)) current.setCustomValidity('');
  });

  return {
    ...others,
    ref: control,
    value: text,
    placeholder: usual || placeholder,
    onChange(event: ChangeEvent<Control>) {
      keep(event.target.value);
      onChange?.(event);
      // By itself a browser cuts it, and says nothing.
      if (!isTooLong(event.target)) return;
      event.target.setCustomValidity(`最多 ${maxLength} 个字`);
      event.target.reportValidity();
    },
    onBlur(event: FocusEvent<Control>) {
      leave(event);
      onBlur?.(event);
    },
  };
}
