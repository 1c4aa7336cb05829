const MOST = 16;

/**
 * Several small pieces of work at a time, each of which mostly waits for the disk. Whoever begins one waits until there is
 * room for it; once one has failed, so do `begin` and `settled`.
 */
export class SideBySide {
  readonly #running = new Set<Promise<unknown>>();
  #failure: { error: unknown } | undefined;

  async begin(work: () => Promise<unknown>): Promise<void> {
    while (this.#running.size >= MOST) await Promise.race(this.#running);
    if (this.#failure) throw this.#failure.error;
    const running = work()
      .catch((error: unknown) => {
        this.#failure ??= { error };
      })
      .finally(() => this.#running.delete(running));
    this.#running.add(running);
  }

  /** Ends when nothing is at work any more. */
  async settled(): Promise<void> {
    await Promise.all(this.#running);
    if (this.#failure) throw this.#failure.error;
  }
}
