import type { ComponentProps } from 'react';
import styles from './badge.module.css';

export type Tone = 'good' | 'waiting' | 'attention' | 'bad';

interface BadgeProps extends Omit<ComponentProps<'span'>, 'className'> {
  /** What the state means; without a tone nothing is expected of anyone. */
  tone?: Tone | undefined;
  /** Plain, a dot with its word, stands in lists; filled stands in headers. */
  form?: 'plain';
}

/** A state in one word. */
export function Badge({ tone, form, ...rest }: BadgeProps) {
  return <span {...rest} className={styles.badge} data-tone={tone} data-form={form} />;
}
