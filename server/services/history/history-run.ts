import type { HistorySyncSummary } from '../../../shared/history/history-records.ts';
import {
  HISTORY_SYNC_IDLE_MS,
  type HistorySyncState,
  historySyncSummary,
} from '../../../shared/history/history-sync.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { Clock } from '../../../tools/clock.ts';
import type { Database } from '../../db/engine/database.ts';
import { messageRange, saveHistorySync } from '../../db/history/history-sync-rows.ts';

const WRITE_PAUSE_MS = 2000;

export interface HistoryRunNeeds {
  database: Database;
  publish: PublishEvent;
  clock: Clock;
}

/**
 * The run of one account while the server works. Memory leads: the row holds the ids of all messages, and writing it
 * for every batch would cost the square of a long history. What a crash leaves unwritten, repeated batches fill in.
 */
export class HistoryRun {
  readonly accountId: string;
  readonly #needs: HistoryRunNeeds;
  /** Runs `write` and `refresh` when their time has come. */
  readonly #later: (task: 'write' | 'refresh') => void;
  /** With empty lists of ids; the sets hold them. */
  #state: HistorySyncState | null = null;
  #conversations = new Set<string>();
  #messages = new Set<string>();
  #received: Set<string> | undefined;
  #callOffIdle = () => {};
  #callOffWrite: (() => void) | undefined;
  #nextWriteAt = 0;
  /** Whether a batch is being stored. */
  isStoring = false;

  constructor(accountId: string, needs: HistoryRunNeeds, later: (task: 'write' | 'refresh') => void) {
    this.accountId = accountId;
    this.#needs = needs;
    this.#later = later;
  }

  get state(): HistorySyncState | null {
    return this.#state;
  }

  summary(state = this.#state): HistorySyncSummary | null {
    if (!state) return null;
    return {
      ...historySyncSummary(state),
      conversations: this.#conversations.size,
      messages: this.#messages.size,
      ...(this.#received && { receivedMessages: this.#received.size }),
    };
  }

  /** Takes over the state, whose lists hold what is new in them. A new run begins without the ids of the last one. */
  adopt(next: HistorySyncState): void {
    if (next.runId !== this.#state?.runId) {
      this.#conversations = new Set();
      this.#messages = new Set();
      this.#received = undefined;
    }
    const { conversationIds, messageIds, receivedMessageIds, ...run } = next;
    for (const id of conversationIds) this.#conversations.add(id);
    for (const id of messageIds) this.#messages.add(id);
    if (receivedMessageIds) this.#received ??= new Set();
    for (const id of receivedMessageIds ?? []) this.#received?.add(id);
    this.#state = { ...run, conversationIds: [], messageIds: [] };
  }

  /** The change is shown at once, and written at once unless it is only one of numbers. */
  async change(next: HistorySyncState): Promise<void> {
    const isNews = !this.#state || turn(next) !== turn(this.#state);
    this.adopt(next);
    if (isNews) await this.write();
    else {
      this.#publish();
      const waitMs = Math.max(0, this.#nextWriteAt - this.#needs.clock.now());
      this.#callOffWrite ??= this.#needs.clock.after(waitMs, () => this.#later('write'));
    }
    this.watch();
  }

  async write(): Promise<void> {
    if (!this.#state) return;
    const { database, clock } = this.#needs;
    this.#callOffWrite?.();
    this.#callOffWrite = undefined;
    const startedAt = clock.now();
    if (this.#state.receivedBatches) {
      this.#state = { ...this.#state, ...(await messageRange(database, this.accountId)) };
    }
    this.#publish();
    await saveHistorySync(database, this.accountId, {
      ...this.#state,
      conversationIds: [...this.#conversations],
      messageIds: [...this.#messages],
      ...(this.#received && { receivedMessageIds: [...this.#received] }),
    });
    // The row of a very long run takes its time: the pauses grow with it.
    const endedAt = clock.now();
    this.#nextWriteAt = endedAt + Math.max(WRITE_PAUSE_MS, 20 * (endedAt - startedAt));
  }

  /** Wakes the run when it has been silent for too long. */
  watch(): void {
    this.#callOffIdle();
    if (this.#state?.status !== 'syncing') return;
    const { clock } = this.#needs;
    const silentMs = clock.now() - Date.parse(this.#state.lastEventAt);
    const waitMs = Math.max(1, HISTORY_SYNC_IDLE_MS - silentMs);
    this.#callOffIdle = clock.after(waitMs, () => this.#later('refresh'));
  }

  /** Stops the timers; gives whether something is still to be written. */
  rest(): boolean {
    this.#callOffIdle();
    this.#callOffWrite?.();
    return this.#callOffWrite !== undefined;
  }

  #publish(): void {
    this.#needs.publish('history.sync.changed', this.accountId, this.summary());
  }
}

/** What must not be lost: all but numbers and ids. Whether a batch is being stored changes all the time. */
function turn({ status, phase, phoneRequests, cancelled, error }: HistorySyncState): string {
  return JSON.stringify([
    status,
    phase === 'processing' ? 'receiving' : phase,
    phoneRequests,
    cancelled,
    error,
  ]);
}
