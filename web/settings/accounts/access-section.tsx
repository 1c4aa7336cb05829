import type { ReactNode } from 'react';
import styles from './access-section.module.css';

interface AccessSectionProps {
  title: string;
  /** Stands under the title. */
  state?: ReactNode;
  children: ReactNode;
}

/** What it is about on the left, the form on the right. */
export function AccessSection({ title, state, children }: AccessSectionProps) {
  return (
    <section className={styles.section} aria-label={title}>
      <div className="stack" data-gap="tight">
        <h3 className="heading">{title}</h3>
        {state}
      </div>
      <div className="stack" data-gap="wide">
        {children}
      </div>
    </section>
  );
}
