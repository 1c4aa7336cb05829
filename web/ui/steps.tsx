import styles from './steps.module.css';

/** How far the user is on a way of a few steps. */
export function Steps({ steps, current }: { steps: readonly string[]; current: number }) {
  return (
    <ol className={styles.steps}>
      {steps.map((step, index) => {
        const number = index + 1;
        return (
          <li
            key={step}
            aria-current={number === current ? 'step' : undefined}
            data-done={number < current || undefined}
          >
            {number < current ? '✓' : number} {step}
          </li>
        );
      })}
    </ol>
  );
}
