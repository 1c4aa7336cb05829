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
  return [made === value ? typed?.text : undefined, setTyped] as const;
}

export interface Typed<Control> {
  ref?: RefObject<Control | null>;
  value?: string | undefined;
  /** Counts while the field is empty, and stands there once nobody types. */
  usual?: string;
  placeholder?: string | undefined;
  onChange?: (event: ChangeEvent<Control>) => void;
  onBlur?: (event: FocusEvent<Control>) => void;
}

/** The properties of a control that somebody types in. */
export function useTypedControl<Control extends HTMLInputElement, Others>({
  ref,
  value,
  usual,
  placeholder,
  onChange,
  onBlur,
  ...others
}: Typed<Control> & Others) {
  const own = useRef<Control>(null);
  const control = ref ?? own;
  const [typed, setTyped] = useTyped(value);
  const text = value === undefined ? value : (typed ?? (value || usual || ''));

  // React would write it into the attribute, too, at which Firefox forgets the parts of a half-typed date.
  useLayoutEffect(() => {
    const { current } = control;
    if (current && text !== undefined && current.value !== text) current.value = text;
  });

  return {
    ...others,
    ref: control,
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
