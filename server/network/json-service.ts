import { readJson } from './read-body.ts';

const LIMIT_BYTES = 1024 * 1024;
const REST_MS = 60_000;

/**
 * A public service that callers can do without: whatever goes wrong, it has no answer. Nothing is logged, since some of
 * these services take their key in the address. One that hung is left alone for a minute, or everybody who types a price
 * would wait for it after every pause.
 */
export class JsonService {
  readonly #limitMs: number;
  readonly #now: () => number;
  #hungAt?: number;

  constructor({ limitMs, now }: { limitMs: number; now: () => number }) {
    this.#limitMs = limitMs;
    this.#now = now;
  }

  /** Null without an answer. `isUrgent` is for users who ask for this very thing. */
  async ask(address: string, isUrgent = false): Promise<unknown> {
    if (!isUrgent && this.#isResting()) return null;
    const limit = AbortSignal.timeout(this.#limitMs);
    try {
      const response = await fetch(address, { headers: { accept: 'application/json' }, signal: limit });
      if (response.ok) return await readJson(response, LIMIT_BYTES, new Error('The answer is too long'));
      await response.body?.cancel();
    } catch {
      if (limit.aborted) this.#hungAt = this.#now();
    }
    return null;
  }

  /** Not by an end that was set before the clock went back: that could be years away. */
  #isResting(): boolean {
    if (this.#hungAt === undefined) return false;
    const age = this.#now() - this.#hungAt;
    return age >= 0 && age < REST_MS;
  }
}
