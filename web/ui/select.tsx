import type { ComponentProps } from 'react';
import styles from './field.module.css';
import { useFieldControl } from './field.tsx';

interface SelectProps extends Omit<ComponentProps<'select'>, 'className'> {
  /** A select that filters a list looks like the buttons beside it. */
  form?: 'filter';
}

/** Keeps the system's own list, which everyone can use with keyboard and screen reader. */
export function Select({ form, ...rest }: SelectProps) {
  return (
    <select
      {...useFieldControl()}
      {...rest}
      className={`${styles.input} ${styles.select}`}
      data-form={form}
    />
  );
}
