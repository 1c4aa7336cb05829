import type { ComponentProps, ReactNode } from 'react';
import styles from './segments.module.css';

interface Option<Value extends string> {
  value: Value;
  label: string;
  disabled?: boolean;
  title?: string;
}

interface SegmentsProps<Value extends string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  options: Option<Value>[];
}

/** One of a few values, all of them in sight. */
export function Segments<Value extends string>({ label, value, onChange, options }: SegmentsProps<Value>) {
  return (
    <fieldset className={styles.segments} aria-label={label}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          className={styles.segment}
          aria-pressed={option.value === value}
          disabled={option.disabled}
          title={option.title}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  );
}

/** Filters over a list. */
export function Chips({ label, children }: { label: string; children: ReactNode }) {
  return (
    <fieldset className={styles.chips} aria-label={label}>
      {children}
    </fieldset>
  );
}

export function Chip(props: Omit<ComponentProps<'button'>, 'className'>) {
  return <button type="button" {...props} className={styles.chip} />;
}
