import { type ReactNode, useLayoutEffect, useRef } from 'react';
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
      <ol ref={start} className={styles.steps}>
        {steps.map(({ name }, index) => {
          const number = index + 1;
          return (
            <li
              key={name}
              aria-current={number === current ? 'step' : undefined}
              data-done={number < current || undefined}
            >
              {number < current ? '✓' : number} {name}
            </li>
          );
        })}
      </ol>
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
