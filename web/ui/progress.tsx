import styles from './progress.module.css';

interface ProgressProps {
  label: string;
  /** Without a value nobody knows yet how far it is. */
  value?: number | undefined;
  max?: number | undefined;
}

export function Progress({ label, value, max }: ProgressProps) {
  return <progress className={styles.progress} aria-label={label} value={value} max={max} />;
}
