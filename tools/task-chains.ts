/** Runs the tasks of one key one after another, in call order; different keys run side by side. */
export class TaskChains {
  readonly #tails = new Map<string, Promise<void>>();

  /** Gives the task's own result or failure; a failure never stops the next task. */
  run<Result>(key: string, task: () => Result | Promise<Result>): Promise<Result> {
    const result = this.settled(key).then(task);
    const tail = result.then(ignore, ignore).then(() => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key);
    });
    this.#tails.set(key, tail);
    return result;
  }

  /** Waits for the tasks that the key has by now. A task that waits for its own key never ends. */
  async settled(key: string): Promise<void> {
    await this.#tails.get(key);
  }

  /** Waits until no key has a task left, those included that are added meanwhile. */
  async idle(): Promise<void> {
    while (this.#tails.size > 0) await Promise.all(this.#tails.values());
  }
}

function ignore(): void {}
