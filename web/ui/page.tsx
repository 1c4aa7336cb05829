import type { ReactNode } from 'react';
import styles from './page.module.css';

interface PageProps {
  label: string;
  /** Stands among other things, and scrolls with them. */
  inside?: boolean;
  children: ReactNode;
}

/** Content that scrolls, as wide as is good to read. */
export function Page({ label, inside, children }: PageProps) {
  return (
    <section className={styles.page} aria-label={label} data-inside={inside || undefined}>
      <div className={styles.content}>{children}</div>
    </section>
  );
}

interface PageHeadProps {
  /** What the page belongs to. */
  kicker?: string;
  title: string;
  note?: ReactNode;
  /** At most one of them is primary. */
  actions?: ReactNode;
}

export function PageHead({ kicker, title, note, actions }: PageHeadProps) {
  return (
    <header className={styles.head}>
      <div className="grow">
        {kicker && <p className="note">{kicker}</p>}
        <h1 className="page-title">{title}</h1>
        {note && <p className="soft">{note}</p>}
      </div>
      {actions}
    </header>
  );
}

/** What became of the last thing that was done on the page: in sight wherever the page is scrolled to. */
export function PageAnswer({ children }: { children: ReactNode }) {
  return <div className={styles.answer}>{children}</div>;
}

/** Search and filters over a list. */
export function Toolbar({ children }: { children: ReactNode }) {
  return <div className={styles.toolbar}>{children}</div>;
}
