import type { Clock } from '../../tools/clock.ts';

/** Time that passes only when a test says so. */
export class ManualClock implements Clock {
  #time = Date.now();
  #timers: { dueAt: number; task: () => void }[] = [];

  readonly now = () => this.#time;

  after(ms: number, task: () => void): () => void {
    const timer = { dueAt: this.#time + ms, task };
    this.#timers.push(timer);
    return () => {
      this.#timers = this.#timers.filter((other) => other !== timer);
    };
  }

  /** Lets time pass in small steps, with room for real work after each, until the condition holds. */
  async until(condition: () => boolean | Promise<boolean>, limitMs = 600_000): Promise<void> {
    const giveUpAt = this.#time + limitMs;
    while (!(await condition())) {
      if (this.#time > giveUpAt) throw new Error(`Not within ${limitMs} ms`);
      await this.pass(100);
    }
  }

  /** Lets time pass while the work goes on, and gives its result. */
  async during<Result>(work: Promise<Result>): Promise<Result> {
    let isOver = false;
    const over = () => {
      isOver = true;
    };
    work.then(over, over);
    await this.until(() => isOver);
    return work;
  }

  async pass(ms: number): Promise<void> {
    this.#time += ms;
    const due = this.#timers.filter(({ dueAt }) => dueAt <= this.#time);
    this.#timers = this.#timers.filter(({ dueAt }) => dueAt > this.#time);
    for (const { task } of due) task();
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
}
