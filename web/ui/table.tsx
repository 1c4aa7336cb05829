import type { ComponentProps } from 'react';
import styles from './table.module.css';

/** A table with the usual `thead` and `tbody`; a wide one scrolls inside its frame. */
export function Table(props: Omit<ComponentProps<'table'>, 'className'>) {
  return (
    <div className={styles.frame}>
      <table {...props} className={styles.table} />
    </div>
  );
}
