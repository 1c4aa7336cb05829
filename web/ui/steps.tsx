import { type ReactNode, type Ref, useLayoutEffect, useRef } from 'react';
import styles from './steps.module.css';

interface StepsProps {
  steps: { name: string; content: ReactNode }[];
  /** Counted from 1. */
  current: number;
}

/**
 * A way of a few steps, and how far the user is on it. All steps have the room of the largest, so that no button moves
 * from one to the next.
 */
export function Steps({ steps, current }: StepsProps) {
  const start = useRef<HTMLOListElement>(null);

  // In a low window the last step may have been scrolled.
  useLayoutEffect(() => {
    start.current?.scrollIntoView({ block: 'nearest' });
  }, [current]);

  return (
    <>
      <StepNames
        ref={start}
        steps={steps.map(({ name }, index) => ({
          name,
          isDone: index + 1 < current,
          isCurrent: index + 1 === current,
        }))}
      />
      <div className={styles.contents}>
        {steps.map(({ name, content }, index) => (
          <div key={name} data-current={index + 1 === current || undefined}>
            {content}
          </div>
        ))}
      </div>
    </>
  );
}

interface StepNamesProps {
  ref?: Ref<HTMLOListElement>;
  steps: { name: string; isDone: boolean; isCurrent: boolean }[];
}

/** What there is to do, and what of it is done. */
export function StepNames({ ref, steps }: StepNamesProps) {
  return (
    <ol ref={ref} className={styles.steps}>
      {steps.map(({ name, isDone, isCurrent }, index) => (
        <li key={name} aria-current={isCurrent ? 'step' : undefined} data-done={isDone || undefined}>
          {isDone ? '✓' : index + 1} {name}
        </li>
      ))}
    </ol>
  );
}
