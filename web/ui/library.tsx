import type { ComponentProps, ReactNode } from 'react';
import styles from './library.module.css';

/** A `LibraryList` on the left, which stays while the choice changes, and what was chosen: an `Editor`. */
export function Library({ children }: { children: ReactNode }) {
  return <div className={styles.library}>{children}</div>;
}

interface LibraryListProps {
  label: string;
  /** What the list is, with search and filters. */
  head: ReactNode;
  foot?: ReactNode;
  /** `LibraryRow`s, or what stands in their place. */
  children: ReactNode;
}

export function LibraryList({ label, head, foot, children }: LibraryListProps) {
  return (
    <section className={styles.list} aria-label={label}>
      <header className={styles.head}>{head}</header>
      <div className={styles.rows}>{children}</div>
      {foot && <footer className={styles.foot}>{foot}</footer>}
    </section>
  );
}

interface LibraryRowProps extends Omit<ComponentProps<'button'>, 'className'> {
  chosen: boolean;
  picture?: ReactNode;
}

export function LibraryRow({ chosen, picture, children, ...rest }: LibraryRowProps) {
  return (
    <button type="button" {...rest} className={styles.row} aria-current={chosen || undefined}>
      {picture}
      <span className={styles.rowText}>{children}</span>
    </button>
  );
}
