import type { ReactNode } from 'react';
import styles from './notice.module.css';

interface NoticeProps {
  tone?: 'attention' | 'bad';
  icon: ReactNode;
  children: ReactNode;
  actions?: ReactNode;
}

/** One line above every page, with its actions. */
export function Notice({ tone, icon, children, actions }: NoticeProps) {
  return (
    <div className={styles.notice} data-tone={tone}>
      {icon}
      <div className={styles.text}>{children}</div>
      {actions}
    </div>
  );
}
