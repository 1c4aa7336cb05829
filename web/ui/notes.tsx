import { Check, CircleAlert, Info, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './notes.module.css';
import spinner from './spinner.module.css';

interface StatusLineProps {
  tone?: 'good' | 'attention' | undefined;
  /** What the line tells of is still running. */
  busy?: boolean;
  children: ReactNode;
}

/** Answers an action, or says how far it is. */
export function StatusLine({ tone, busy, children }: StatusLineProps) {
  return (
    <p className={styles.statusLine} role="status" data-tone={tone}>
      {busy && <span className={spinner.spinner} aria-hidden="true" />}
      {tone === 'good' && <Check />}
      {tone === 'attention' && <TriangleAlert />}
      <span>{children}</span>
    </p>
  );
}

/** What went wrong and what to do. */
export function AlertLine({ children }: { children: ReactNode }) {
  return (
    <p className={styles.alertLine} role="alert">
      <CircleAlert />
      <span>{children}</span>
    </p>
  );
}

const remarkIcons = { info: Info, attention: TriangleAlert, bad: CircleAlert, good: Check };

interface RemarkProps {
  tone?: 'attention' | 'bad' | 'good';
  children: ReactNode;
}

/** A remark inside a form or a card. */
export function Remark({ tone, children }: RemarkProps) {
  const Icon = remarkIcons[tone ?? 'info'];
  return (
    <div className={styles.remark} data-tone={tone}>
      <Icon />
      <div>{children}</div>
    </div>
  );
}
