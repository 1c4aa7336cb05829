import { setTimeout as delay } from 'node:timers/promises';

/** A page sends its requests one after the other. */
const GATHER_MS = 20;

/**
 * Answers many readers from few loads. Whoever asks while a load runs waits for the next one, together with all others who
 * do: it begins after each of them asked, so it knows whatever they have written before.
 */
export class SharedLoad<Wish, Result> {
  readonly #load: (wishes: readonly Wish[]) => Promise<Result>;
  /** Only when it ends: the result itself, which may be large, is for those who asked. */
  #running: Promise<void> = Promise.resolve();
  #next: { wishes: Wish[]; result: Promise<Result> } | undefined;

  constructor(load: (wishes: readonly Wish[]) => Promise<Result>) {
    this.#load = load;
  }

  ask(wish: Wish): Promise<Result> {
    if (this.#next) {
      this.#next.wishes.push(wish);
      return this.#next.result;
    }
    const wishes = [wish];
    const result = this.#loadAfter(this.#running, wishes);
    this.#next = { wishes, result };
    this.#running = result.then(
      () => {},
      () => {},
    );
    return result;
  }

  async #loadAfter(running: Promise<void>, wishes: readonly Wish[]): Promise<Result> {
    await running;
    await delay(GATHER_MS);
    this.#next = undefined;
    return this.#load(wishes);
  }
}
