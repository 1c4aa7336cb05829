import { randomUUID } from 'node:crypto';
import type { RealtimeEvent, ToldEvent } from '../../shared/realtime-event.ts';

const KEPT_MS = 60_000;
const MOST_KEPT = 300;

interface Kept {
  id: string;
  at: number;
  event: RealtimeEvent | null;
}

/** The last events of each owner, for a page whose connection was lost for a moment. */
export class RecentEvents {
  readonly #start: Kept = { id: randomUUID(), at: performance.now(), event: null };
  readonly #owners = new Map<string, Kept[]>();

  add(owner: string, event: RealtimeEvent): void {
    const kept = this.#of(owner);
    kept.push({ id: event.eventId, at: performance.now(), event });
    if (kept.length > MOST_KEPT) kept.shift();
  }

  /** The oldest first. The first one is only a mark: whoever has heard of it has missed none but those that follow. */
  list(owner: string): ToldEvent[] {
    const now = performance.now();
    return this.#of(owner).map(({ id, at, event }, place) => ({
      id,
      agoMs: now - at,
      event: place > 0 ? event : null,
    }));
  }

  #of(owner: string): Kept[] {
    const kept = this.#owners.get(owner) ?? [this.#start];
    this.#owners.set(owner, kept);
    const oldest = performance.now() - KEPT_MS;
    while (kept[1] && kept[1].at < oldest) kept.shift();
    return kept;
  }
}
