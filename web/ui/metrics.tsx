import type { ReactNode } from 'react';
import styles from './metrics.module.css';

/** Figures in a row, in a card. */
export function Metrics({ children }: { children: ReactNode }) {
  return <div className={styles.metrics}>{children}</div>;
}

export function Metric({ title, children }: { title: ReactNode; children: ReactNode }) {
  return (
    <div className={styles.metric}>
      <h3 className="soft">{title}</h3>
      {children}
    </div>
  );
}
