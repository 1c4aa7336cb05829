import { type ChangeEvent, type FocusEvent, useMemo, useState } from 'react';

/**
 * What somebody types stands in the field as it is, whatever the form makes of it: the next key belongs behind what they
 * see. It stays until they leave the field, or until the form has another value.
 */
export function useTyped(value: unknown) {
  const [typed, setTyped] = useState<{ text: string }>();
  // What the form made of the last key.
  const made = useMemo(() => value, [typed]);
  return [made === value ? typed?.text : undefined, setTyped] as const;
}

export interface Typed<Control> {
  value?: string | undefined;
  /** Counts while the field is empty, and stands there once nobody types. */
  usual?: string;
  placeholder?: string | undefined;
  onChange?: (event: ChangeEvent<Control>) => void;
  onBlur?: (event: FocusEvent<Control>) => void;
}

/** The properties of a control that somebody types in. */
export function useTypedControl<Control extends HTMLInputElement, Others>({
  value,
  usual,
  placeholder,
  onChange,
  onBlur,
  ...others
}: Typed<Control> & Others) {
  const [typed, setTyped] = useTyped(value);
  return {
    ...others,
    value: value === undefined ? value : (typed ?? (value || usual || '')),
    placeholder: usual || placeholder,
    onChange(event: ChangeEvent<Control>) {
      setTyped({ text: event.target.value });
      onChange?.(event);
    },
    onBlur(event: FocusEvent<Control>) {
      setTyped(undefined);
      onBlur?.(event);
    },
  };
}
