import { type ComponentProps, type ReactNode, useState } from 'react';
import { withoutGroups } from '../../shared/text.ts';
import styles from './amount-input.module.css';
import { useFieldControl } from './field.tsx';

interface AmountInputProps
  extends Omit<ComponentProps<'input'>, 'className' | 'type' | 'inputMode' | 'value' | 'onChange'> {
  /** `null` is a field left empty: not known, which is something else than 0. */
  value: number | null;
  onChange: (value: number | null) => void;
  unit?: ReactNode;
}

/** A number of 0 or more, digits right and the unit behind them. Other characters are not taken. */
export function AmountInput({ value, onChange, unit, disabled, ...rest }: AmountInputProps) {
  const control = useFieldControl();
  // What was typed stays as it is ("4.", "4.30") for as long as it means the value.
  const [typed, setTyped] = useState('');
  const text = parseAmount(typed) === value ? typed : formatAmount(value);

  function type(next: string) {
    const plain = withoutGroups(next.trim().replace('。', '.'));
    if (!/^\d*\.?\d*$/.test(plain)) return;
    setTyped(plain);
    onChange(parseAmount(plain));
  }

  return (
    <span className={styles.amount} data-disabled={disabled}>
      <input
        {...control}
        {...rest}
        className={styles.input}
        inputMode="decimal"
        autoComplete="off"
        disabled={disabled}
        value={text}
        onChange={(event) => type(event.target.value)}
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
