import type { ComponentProps, ReactNode } from 'react';
import styles from './card.module.css';

interface CardProps {
  /** An anchor that settings links lead to. */
  id?: string;
  title?: ReactNode;
  note?: ReactNode;
  /** Stand at the right of the title. */
  actions?: ReactNode;
  children?: ReactNode;
}

/** Holds one kind of thing; cards never stand inside cards. */
export function Card({ id, title, note, actions, children }: CardProps) {
  return (
    <section id={id} className={styles.card}>
      {title && (
        <header className={styles.head}>
          <RowText>
            <h2 className="heading">{title}</h2>
            {note && <p className="note">{note}</p>}
          </RowText>
          {actions}
        </header>
      )}
      {children}
    </section>
  );
}

/** A part with a head of its own inside a card that folds, or in a window. */
export function CardPart({ id, title, note, actions, children }: CardProps) {
  return (
    <section id={id} className={styles.part}>
      <header className="spread">
        <RowText>
          <h3 className="heading">{title}</h3>
          {note && <p className="note">{note}</p>}
        </RowText>
        {actions}
      </header>
      {children}
    </section>
  );
}

/** What stands in a card and is not a list. */
export function CardBody({ children }: { children: ReactNode }) {
  return <div className={styles.body}>{children}</div>;
}

export function ListRow(props: Omit<ComponentProps<'div'>, 'className'>) {
  return <div {...props} className={styles.row} />;
}

/** Lines under each other that take the room between picture and actions. */
export function RowText({ children }: { children: ReactNode }) {
  return <div className={styles.rowText}>{children}</div>;
}

export function Facts({ facts }: { facts: [label: string, value: ReactNode][] }) {
  return (
    <dl className={styles.facts}>
      {facts.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
