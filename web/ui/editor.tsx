import type { ReactNode, RefObject, SubmitEvent } from 'react';
import { ActionBar } from './action-bar.tsx';
import styles from './editor.module.css';

interface EditorProps {
  ref: RefObject<HTMLFormElement | null>;
  label: string;
  head: ReactNode;
  /** While what was entered is being saved, nothing can be changed. */
  busy: boolean;
  onSubmit: () => void;
  /** How things stand, and the buttons at the foot. */
  status: ReactNode;
  actions: ReactNode;
  /** `Section`s and `Fold`s. */
  children: ReactNode;
}

/** A long form: its head and its buttons stay while the fields scroll. It checks its fields itself. */
export function Editor({ ref, label, head, busy, onSubmit, status, actions, children }: EditorProps) {
  function submit(event: SubmitEvent) {
    event.preventDefault();
    if (!busy) onSubmit();
  }

  return (
    <form ref={ref} className={styles.editor} aria-label={label} noValidate onSubmit={submit}>
      <header className={styles.head}>{head}</header>
      <div className={styles.body}>
        <fieldset className={styles.column} disabled={busy}>
          {children}
        </fieldset>
      </div>
      <ActionBar status={status}>{actions}</ActionBar>
    </form>
  );
}

/** Fields that belong together, under their heading. */
export function Section({ title, children }: { title: ReactNode; children: ReactNode }) {
  return (
    <fieldset className={styles.section}>
      <legend className="heading">{title}</legend>
      {children}
    </fieldset>
  );
}
