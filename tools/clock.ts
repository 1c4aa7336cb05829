/** Time as a service sees it, so that a test can let it pass. */
export interface Clock {
  /** In ms. */
  now(): number;
  /** Runs the task after so many ms; the function it gives calls that off. Never keeps the process alive. */
  after(ms: number, task: () => void): () => void;
}

export const systemClock: Clock = {
  now: Date.now,
  after(ms, task) {
    const timer = setTimeout(task, ms).unref();
    return () => clearTimeout(timer);
  },
};

/** False when the time is up before the work, which then goes on by itself. */
export async function endsWithin(clock: Clock, limitMs: number, work: Promise<unknown>): Promise<boolean> {
  const timeUp = Promise.withResolvers<false>();
  const callOff = clock.after(limitMs, () => timeUp.resolve(false));
  try {
    return await Promise.race([work.then(() => true), timeUp.promise]);
  } finally {
    callOff();
  }
}
