import { createHash } from 'node:crypto';

const COMPOSE_CACHE_TTL_MS = 120_000;
const COMPOSE_CACHE_MAX = 48;

/** Counts of use say nothing about an answer; with them in the key no answer would ever be found again. */
const usage = new Set(['hitCount', 'lastHitAt', 'adoptedCount', 'lastAdoptedAt']);

/** Answers a panel that is opened again without writing the reply anew. */
export class ComposeCache<Result> {
  readonly #entries = new Map<string, { at: number; result: Result }>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Any change of what the answer was made of gives another key. No text of the chat stands in it. */
  static keyOf(basis: object): string {
    const text = JSON.stringify(basis, (name, value) => (usage.has(name) ? undefined : value));
    return createHash('sha256').update(text).digest('hex');
  }

  read(key: string): Result | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    if (this.#now() - entry.at <= COMPOSE_CACHE_TTL_MS) return structuredClone(entry.result);
    this.#entries.delete(key);
    return undefined;
  }

  write(key: string, result: Result): void {
    const [oldest] = this.#entries.keys();
    if (this.#entries.size >= COMPOSE_CACHE_MAX && oldest) this.#entries.delete(oldest);
    this.#entries.set(key, { at: this.#now(), result: structuredClone(result) });
  }
}
