import type { Database } from '../../db/engine/database.ts';

/** What prices rest on and the database keeps. Freight and fees have a file of their own. */
const tables = new Set(['exchange_rates', 'lane_rates', 'workbench_products', 'workbench_settings']);
/** An import writes row after row. */
const GATHER_MS = 400;

/** Tells owners who look at prices that these may be others by now, whoever changed what they rest on. */
export class PriceChanges {
  readonly #tell: (owner: string) => void;
  readonly #endFollowing: (() => void) | undefined;
  /** Who has asked for a price since the start. */
  readonly #owners = new Set<string>();
  readonly #waiting = new Map<string, NodeJS.Timeout>();

  constructor({ database, tell }: { database: Database; tell: (owner: string) => void }) {
    this.#tell = tell;
    this.#endFollowing = database.onCommit?.((writes) => {
      for (const { table, values } of writes) {
        if (table !== '' && !tables.has(table)) continue;
        const named = values.filter((value) => this.#owners.has(value));
        // A statement that names none of them may be about each.
        for (const owner of named.length > 0 ? named : this.#owners) this.note(owner);
      }
    });
  }

  follow(owner: string): void {
    this.#owners.add(owner);
  }

  note(owner: string): void {
    if (!this.#owners.has(owner) || this.#waiting.has(owner)) return;
    const timer = setTimeout(() => {
      this.#waiting.delete(owner);
      this.#tell(owner);
    }, GATHER_MS);
    this.#waiting.set(owner, timer.unref());
  }

  close(): void {
    this.#endFollowing?.();
    for (const timer of this.#waiting.values()) clearTimeout(timer);
  }
}
