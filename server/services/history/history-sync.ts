import { randomUUID } from 'node:crypto';
import type { HistoryPhoneRequest, HistorySyncSummary } from '../../../shared/history/history-records.ts';
import {
  advanceHistorySync,
  type HistoryBatchEvent,
  type HistorySyncEvent,
  type HistorySyncState,
} from '../../../shared/history/history-sync.ts';
import { type Clock, systemClock } from '../../../tools/clock.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import { readHistorySync } from '../../db/history/history-sync-rows.ts';
import { HistoryRun, type HistoryRunNeeds } from './history-run.ts';
import {
  admitRequest,
  cancelRequests,
  changeRequest,
  interruptRequests,
  isStaleAnswer,
  requestsOf,
  timeOutRequests,
  withRequests,
} from './phone-requests.ts';

/** What storing a batch has brought. */
interface StoredHistory {
  /** The ids of what the batch stored or found stored. */
  conversations: string[];
  messages: string[];
  /** How many of the messages are new. */
  added: number;
  /** Messages that could not be stored yet. */
  pendingMessages: number;
}

const paused = { status: 'paused', completedAt: null, explicitCompletion: false } as const;

/**
 * Keeps the one record of what each account's phone has handed over of its earlier chats. The changes of an account
 * follow one another; reading its status never waits for them.
 */
export class HistorySyncService {
  readonly #needs: HistoryRunNeeds;
  readonly #changes = new TaskChains();
  readonly #runs = new Map<string, Promise<HistoryRun>>();
  /** Marked at once, so that a batch under way stops at its next step. */
  readonly #cancelled = new Set<string>();
  #isClosed = false;

  constructor(needs: Omit<HistoryRunNeeds, 'clock'> & { clock?: Clock }) {
    this.#needs = { clock: systemClock, ...needs };
  }

  async status(accountId: string): Promise<HistorySyncSummary | null> {
    const run = await this.#run(accountId);
    const current = this.#overdue(run);
    if (current !== run.state) void this.#refresh(accountId);
    return run.summary(current);
  }

  async isCancelled(accountId: string): Promise<boolean> {
    if (this.#isClosed || this.#cancelled.has(accountId)) return true;
    return (await this.#run(accountId)).state?.cancelled === true;
  }

  /** Whether history that answers this request must not be stored. */
  async staleResponse(accountId: string, transportId: string | undefined): Promise<boolean> {
    const { state } = await this.#run(accountId);
    if (!state) return false;
    return this.#cancelled.has(accountId) || isStaleAnswer(state, transportId);
  }

  /** Begins the first run of an account. */
  start(accountId: string): Promise<void> {
    return this.#change(accountId, (state) => state ?? this.#freshRun());
  }

  /** Stores a batch and notes what came of it. One that fails is kept by the caller, who brings it again. */
  history(
    accountId: string,
    store: () => Promise<StoredHistory>,
    metadata: Pick<HistoryBatchEvent, 'syncType' | 'progress'>,
  ): Promise<void> {
    return this.#changes.run(accountId, async () => {
      const run = await this.#run(accountId);
      if (await this.isCancelled(accountId)) return;
      const active: HistorySyncState = {
        ...(run.state ?? this.#freshRun()),
        status: 'syncing',
        phase: 'processing',
        lastEventAt: this.#now(),
        completedAt: null,
      };
      await run.change(active);
      run.isStoring = true;
      try {
        const { added, ...stored } = await store();
        const { runId, newMessages = 0 } = active;
        const batch = { type: 'history', runId, at: this.#now(), ...metadata, ...stored } as const;
        await run.change({
          ...this.#advance(run.state, batch),
          newMessages: newMessages + added,
          missing: ['平台未保证完整历史；仅为已保存范围'],
        });
      } catch (error) {
        const message = '部分历史未写入，记录已保留供自动重试，请检查连接与本机存储';
        await run.change(this.#advance(active, { type: 'error', at: this.#now(), message }));
        throw error;
      } finally {
        run.isStoring = false;
      }
    });
  }

  pending(accountId: string, count: number): Promise<void> {
    return this.#change(accountId, (state) => {
      if (!state || (state.pendingMessages ?? 0) === count) return state;
      return this.#advance(state, { type: 'pending', at: this.#now(), count });
    });
  }

  /** Notes an earlier message that was stored after its batch. */
  recovered(accountId: string, conversationId: string, messageId: string): Promise<void> {
    return this.#change(
      accountId,
      (state) => state && { ...state, conversationIds: [conversationId], messageIds: [messageId] },
    );
  }

  /** Notes a request to the phone before it is sent. Without another one under way it begins a new run. */
  request(accountId: string, request: HistoryPhoneRequest): Promise<void> {
    return this.#change(accountId, (stored) => {
      const state = stored ?? this.#freshRun();
      const joinsRun = admitRequest(state, request, this.#needs.clock.now());
      this.#cancelled.delete(accountId);
      const { error, interruptedAt, ...rest } = state;
      const run = joinsRun
        ? state
        : { ...rest, runId: randomUUID(), startedAt: this.#now(), newMessages: 0, receivedMessageIds: [] };
      const active: HistorySyncState = {
        ...run,
        ...paused,
        status: 'syncing',
        lastEventAt: this.#now(),
        cancelled: false,
        requireRequestCorrelation: state.requireRequestCorrelation || state.cancelled || false,
      };
      return withRequests(active, [...requestsOf(state), request]);
    });
  }

  requestUpdate(accountId: string, id: string, patch: Partial<HistoryPhoneRequest>): Promise<void> {
    return this.#change(accountId, (state) => state && changeRequest(state, id, patch));
  }

  /** Notes messages that came in, before they are stored. */
  received(accountId: string, ids: string[]): Promise<void> {
    return this.#note(accountId, { receivedMessageIds: ids });
  }

  /** The channel has announced a part of the history. */
  notification(accountId: string, syncType: number): Promise<void> {
    return this.#note(accountId, { lastNotificationAt: this.#now(), lastNotificationType: syncType });
  }

  failure(accountId: string, message: string): Promise<void> {
    return this.#note(accountId, { status: 'paused', error: message });
  }

  /** The channel itself has stopped sending. */
  paused(accountId: string): Promise<void> {
    return this.#change(accountId, (state) =>
      state?.status === 'syncing' ? { ...state, ...paused } : state,
    );
  }

  /** Stops the run. What is stored stays, and later answers to its requests are not wanted. */
  async cancel(accountId: string): Promise<HistorySyncSummary | null> {
    this.#cancelled.add(accountId);
    await this.#change(
      accountId,
      (state) =>
        state && {
          ...cancelRequests(state),
          cancelled: true,
          requireRequestCorrelation: true,
          status: 'cancelled',
          phase: 'cancelled',
        },
    );
    return (await this.#run(accountId)).summary();
  }

  /** For an account that is being removed. */
  async forgetAccount(accountId: string): Promise<void> {
    await this.#changes.settled(accountId);
    (await this.#runs.get(accountId))?.rest();
    this.#runs.delete(accountId);
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await this.#changes.idle();
    const runs = await Promise.allSettled(this.#runs.values());
    for (const run of runs) {
      // What can't be written any more is filled in by the batches that are repeated.
      if (run.status === 'fulfilled' && run.value.rest()) await run.value.write().catch(() => {});
    }
  }

  /** Does nothing while the account is cancelled. */
  #note(accountId: string, facts: Partial<HistorySyncState>): Promise<void> {
    return this.#change(accountId, (state) => {
      if (state?.cancelled || this.#cancelled.has(accountId)) return state;
      return { ...(state ?? this.#freshRun()), ...facts };
    });
  }

  #refresh(accountId: string): Promise<void> {
    return this.#changes
      .run(accountId, async () => {
        const run = await this.#run(accountId);
        const current = this.#overdue(run);
        if (current && current !== run.state) await run.change(current);
        else run.watch();
      })
      .catch(() => {});
  }

  /** The run as it is by now: silent for too long, or without an answer. */
  #overdue(run: HistoryRun): HistorySyncState | null {
    const now = this.#needs.clock.now();
    const idle = { type: 'idle', at: new Date(now).toISOString() } as const;
    const state = run.isStoring ? run.state : advanceHistorySync(run.state, idle);
    return state && timeOutRequests(state, now);
  }

  #change(
    accountId: string,
    change: (state: HistorySyncState | null) => HistorySyncState | null,
  ): Promise<void> {
    return this.#changes.run(accountId, async () => {
      const run = await this.#run(accountId);
      const next = change(run.state);
      if (next && next !== run.state) await run.change(next);
    });
  }

  #run(accountId: string): Promise<HistoryRun> {
    const run = this.#runs.get(accountId) ?? this.#load(accountId);
    this.#runs.set(accountId, run);
    run.catch(() => this.#runs.delete(accountId));
    return run;
  }

  async #load(accountId: string): Promise<HistoryRun> {
    const run = new HistoryRun(accountId, this.#needs, (task) => {
      if (this.#isClosed) return;
      if (task === 'refresh') void this.#refresh(accountId);
      else void this.#changes.run(accountId, () => run.write()).catch(() => {});
    });
    const stored = await readHistorySync(this.#needs.database, accountId);
    if (!stored) return run;
    run.adopt(stored);
    if (run.state?.status === 'syncing' && !run.state.cancelled) {
      const interrupted = { ...run.state, ...paused, phase: 'partial', interruptedAt: this.#now() } as const;
      await run.change(interruptRequests(interrupted));
    }
    return run;
  }

  #freshRun(): HistorySyncState {
    return this.#advance(null, { type: 'start', runId: randomUUID(), at: this.#now() });
  }

  #advance(state: HistorySyncState | null, event: HistorySyncEvent): HistorySyncState {
    const next = advanceHistorySync(state, event);
    if (!next) throw new Error('The account has no history run');
    return next;
  }

  #now(): string {
    return new Date(this.#needs.clock.now()).toISOString();
  }
}
