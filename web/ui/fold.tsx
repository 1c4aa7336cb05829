import type { ReactNode, Ref } from 'react';
import styles from './fold.module.css';

interface FoldProps {
  ref?: Ref<HTMLDetailsElement>;
  id?: string;
  title: ReactNode;
  /** Says at the right end what is inside. */
  summary?: ReactNode;
  /** A card that folds as a whole, or a remark under the line it explains. */
  form?: 'card' | 'line';
  open?: boolean;
  onToggle?: (open: boolean) => void;
  children: ReactNode;
}

/** More of the same, closed at first. */
export function Fold({ ref, id, title, summary, form, open, onToggle, children }: FoldProps) {
  return (
    <details
      ref={ref}
      id={id}
      className={styles.fold}
      data-form={form}
      open={open}
      onToggle={(event) => onToggle?.(event.currentTarget.open)}
    >
      <summary>
        <span className="clip">{title}</span>
        {summary && <span className={styles.summary}>{summary}</span>}
      </summary>
      <div className={styles.body}>{children}</div>
    </details>
  );
}
