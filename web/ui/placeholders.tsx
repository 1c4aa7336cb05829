import { RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from './button.tsx';
import { AlertLine } from './notes.tsx';
import styles from './placeholders.module.css';
import spinner from './spinner.module.css';

export function Spinner() {
  return <span className={spinner.spinner} role="img" aria-label="加载中" />;
}

/** Takes the place of a list while it is read, in the same shape. */
export function SkeletonList({ rows = 4, label = '正在加载' }: { rows?: number; label?: string }) {
  return (
    <div role="status" aria-label={label}>
      {Array.from({ length: rows }, (_, row) => (
        <div key={row} className={styles.row}>
          <span className={styles.picture} />
          <span className={styles.lines}>
            <span className={styles.line} />
            <span className={styles.line} />
          </span>
          <span className={styles.action} />
        </div>
      ))}
    </div>
  );
}

interface EmptyStateProps {
  icon: ReactNode;
  title: string;
  description?: ReactNode;
  action?: ReactNode;
}

export function EmptyState({ icon, title, description, action }: EmptyStateProps) {
  return (
    <div className={styles.empty}>
      {icon}
      <p className="heading">{title}</p>
      {description && <p>{description}</p>}
      {action}
    </div>
  );
}

interface LoadErrorProps {
  message: ReactNode;
  onRetry: () => void;
  retryLabel?: string;
  /** Whether it is being read again right now. */
  busy?: boolean;
}

/** A block that could not be read, and the way to read it again. */
export function LoadError({ message, onRetry, retryLabel = '重试', busy = false }: LoadErrorProps) {
  return (
    <div className={styles.failed}>
      <AlertLine>{message}</AlertLine>
      <Button size="small" busy={busy} onClick={onRetry}>
        {!busy && <RotateCw />}
        {retryLabel}
      </Button>
    </div>
  );
}
