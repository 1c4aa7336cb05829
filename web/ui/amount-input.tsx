import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from 'react';
import { withoutGroups } from '../../shared/text.ts';
import styles from './amount-input.module.css';
import { useFieldControl } from './field.tsx';
import { useTyped } from './typed-control.ts';

interface AmountInputProps
  extends Omit<ComponentProps<'input'>, 'className' | 'type' | 'inputMode' | 'value' | 'onChange'> {
  /** `null` is a field left empty: not known, which is something else than 0. */
  value: number | null;
  onChange: (value: number | null) => void;
  /** Counts while the field is empty, and stands there once nobody types. */
  usual?: number | null;
  /** Pieces or days: no part of one fits. */
  whole?: boolean;
  unit?: ReactNode;
}

/** A number of 0 or more, digits right and the unit behind them. Other characters are not taken. */
export function AmountInput({
  value,
  usual = null,
  whole,
  onChange,
  onBlur,
  unit,
  disabled,
  placeholder,
  ...rest
}: AmountInputProps) {
  const control = useFieldControl();
  const field = useRef<HTMLInputElement>(null);
  const { typed, keep, leave } = useTyped(value);
  const text = typed ?? formatAmount(value ?? usual);

  // A usual amount that comes by itself while the former one is selected would be typed behind.
  useLayoutEffect(() => {
    if (value === null && typed === undefined && document.activeElement === field.current)
      field.current?.select();
  }, [text]);

  function type(next: string) {
    const plain = withoutGroups(next.trim().replace('。', '.'), whole);
    if (!/^\d*\.?\d*$/.test(plain)) return;
    keep(plain);
    onChange(parseAmount(plain));
  }

  return (
    <span className={styles.amount} data-disabled={disabled}>
      <input
        {...control}
        {...rest}
        ref={field}
        className={styles.input}
        inputMode="decimal"
        autoComplete="off"
        disabled={disabled}
        placeholder={formatAmount(usual) || placeholder}
        value={text}
        onChange={(event) => type(event.target.value)}
        onBlur={(event) => {
          // "4.30" stays: it is the amount.
          if (value === null || parseAmount(text) !== value) leave(event);
          onBlur?.(event);
        }}
      />
      {unit && <span className={styles.unit}>{unit}</span>}
    </span>
  );
}

function parseAmount(text: string): number | null {
  return /\d/.test(text) ? Number(text) : null;
}

/** In digits alone, also where JavaScript would write 1e-7. */
function formatAmount(value: number | null): string {
  return value === null
    ? ''
    : value.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 20 });
}
