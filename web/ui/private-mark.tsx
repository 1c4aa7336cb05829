import { Lock } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './private-mark.module.css';

/** Stands beside what no customer ever sees. */
export function PrivateMark({ children }: { children: ReactNode }) {
  return (
    <span className={styles.mark}>
      <Lock size={14} />
      {children}
    </span>
  );
}
