/*
 * Draws one entry of the rail from an icon and a label.
 */
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import styles from './navigation-rail.module.css';

interface RailButtonProps extends Omit<ComponentProps<'button'>, 'className' | 'children'> {
  icon: LucideIcon;
  label: string;
}

/** A place or a window that is reached from everywhere. */
export function RailButton({ icon: Icon, label, ...rest }: RailButtonProps) {
  // `title` stands before the spread, so a caller can replace it; `className` stands after it and
  // is fixed.
  return (
    <button type="button" title={label} {...rest} className={styles.item}>
      <Icon size={20} />
      {label}
    </button>
  );
}
