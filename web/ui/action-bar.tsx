import type { ReactNode } from 'react';
import styles from './action-bar.module.css';

interface ActionBarProps {
  /** How things stand, left of the buttons. */
  status?: ReactNode;
  /** The buttons; at most one is primary. */
  children: ReactNode;
}

/** Stays at the foot of a window or a long form. */
export function ActionBar({ status, children }: ActionBarProps) {
  return (
    <footer className={styles.bar}>
      <div className={styles.status}>{status}</div>
      {children}
    </footer>
  );
}
