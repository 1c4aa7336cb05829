import type { ComponentProps } from 'react';
import styles from './table.module.css';

interface TableProps extends Omit<ComponentProps<'table'>, 'className'> {
  /** A long one scrolls under its headings. */
  long?: boolean;
  /** One that a small window cannot hold keeps its first column in sight. */
  wide?: boolean;
  /** Rows of one line each. */
  dense?: boolean;
}

/** A table with the usual `thead` and `tbody`; a wide one scrolls inside its frame. */
export function Table({ long, wide, dense, ...rest }: TableProps) {
  return (
    <div className={styles.frame} data-long={long || undefined}>
      <table
        {...rest}
        className={styles.table}
        data-wide={wide || undefined}
        data-dense={dense || undefined}
      />
    </div>
  );
}
