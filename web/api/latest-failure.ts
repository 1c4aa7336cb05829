interface Action {
  error: Error | null;
  submittedAt: number;
}

/** What went wrong with the latest of several actions: what an earlier one said may no longer be true. */
export function latestFailure(...actions: readonly Action[]): Error | null {
  return actions.reduce((last, next) => (next.submittedAt > last.submittedAt ? next : last)).error;
}
