import { type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../ui/button.tsx';
import { leadTo } from '../ui/lead-to.ts';
import { AlertLine } from '../ui/notes.tsx';
import styles from './first-run-guide.module.css';

/** What the guide hands to each of its steps. */
export interface StepProps {
  onDone: () => void;
  /** Leaves the guide as it is. */
  onLater: () => void;
}

interface StepFormProps {
  title: string;
  note: string;
  /** Nothing can be changed or pressed while a request runs. */
  isBusy: boolean;
  error: Error | null;
  onSubmit: () => void;
  onLater: () => void;
  actions: ReactNode;
  children: ReactNode;
}

export function StepForm({
  title,
  note,
  isBusy,
  error,
  onSubmit,
  onLater,
  actions,
  children,
}: StepFormProps) {
  const form = useRef<HTMLFormElement>(null);

  // The button that ended the step before is gone, and the focus with it. Who types elsewhere goes on there.
  useEffect(() => {
    if (document.activeElement === document.body) leadTo(form.current, 'nearest');
  }, []);

  return (
    <form
      ref={form}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      <fieldset className={styles.form} disabled={isBusy}>
        <div>
          <h2 className="title">{title}</h2>
          <p className="soft">{note}</p>
        </div>
        {children}
        {error && <AlertLine>{error.message || '没有保存成功，请再试一次'}</AlertLine>}
        <div className="row wrap">
          {actions}
          <Button kind="plain" onClick={onLater}>
            稍后再说
          </Button>
        </div>
      </fieldset>
    </form>
  );
}
