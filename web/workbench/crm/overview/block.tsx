import type { ReactNode } from 'react';
import styles from './overview.module.css';

interface BlockProps {
  title: string;
  note?: string;
  /** At the right end of the heading. */
  aside?: ReactNode;
  /** One card. */
  children: ReactNode;
}

/** A part of the overview: it loads and fails alone. */
export function Block({ title, note, aside, children }: BlockProps) {
  return (
    <section aria-label={title}>
      <header className={styles.head}>
        <h2 className="heading no-wrap">{title}</h2>
        {note && (
          <span className="note clip" title={note}>
            {note}
          </span>
        )}
        {aside}
      </header>
      {children}
    </section>
  );
}
