import type { Clock } from '../../../tools/clock.ts';

/** Runs passes, never two at once, each at the earliest time that was asked for. */
export class PassTimer {
  readonly #clock: Clock;
  readonly #pass: () => Promise<void>;
  #dueAt = Number.POSITIVE_INFINITY;
  #callOff = () => {};
  #running: Promise<void> | undefined;
  #isStopped = false;

  constructor(clock: Clock, pass: () => Promise<void>) {
    this.#clock = clock;
    this.#pass = pass;
  }

  wake(afterMs = 0): void {
    const dueAt = this.#clock.now() + afterMs;
    if (dueAt >= this.#dueAt) return;
    this.#dueAt = dueAt;
    this.#schedule();
  }

  stop(): void {
    this.#isStopped = true;
    this.#callOff();
  }

  /** Waits for the pass that is running, if any. */
  async settled(): Promise<void> {
    await this.#running;
  }

  #schedule(): void {
    this.#callOff();
    if (this.#running || this.#isStopped || this.#dueAt === Number.POSITIVE_INFINITY) return;
    const waitMs = Math.max(0, this.#dueAt - this.#clock.now());
    this.#callOff = this.#clock.after(waitMs, () => this.#run());
  }

  #run(): void {
    this.#dueAt = Number.POSITIVE_INFINITY;
    this.#running = this.#pass().finally(() => {
      this.#running = undefined;
      this.#schedule();
    });
  }
}
