import type { Logger } from 'pino';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { Message } from '../../../shared/types.ts';
import { type Clock, systemClock } from '../../../tools/clock.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { Repository } from '../../db/repository.ts';
import type { OutgoingSend } from '../../providers/channel-provider.ts';
import type { QueueChannels } from '../../providers/provider-manager.ts';
import type { OperationSettingsStore } from '../operations/operation-settings-store.ts';
import { PassTimer } from './pass-timer.ts';
import { type QueueContent, QueueFile, type SentEntry } from './queue-file.ts';
import { type DocumentDispatchPermit, laneOf, type SendJob } from './send-job.ts';

export interface SendingNeeds {
  repository: Repository;
  settings: Pick<OperationSettingsStore, 'settings'>;
  publish: PublishEvent;
  logger: Pick<Logger, 'warn'>;
  /** Without a path the queue lives in memory only. */
  path: string | undefined;
  /** What follows a send, in this order. */
  afterSend?: AfterSendStep[];
  documents?: DocumentChecks | undefined;
  /** The least time between two messages of one conversation. */
  delayMs?: number;
  clock?: Clock;
}

/**
 * Gives the message as it then stands. A step runs until it has succeeded once; a `DomainError` below 500 is its last
 * word and ends it too.
 */
export type AfterSendStep = (send: OutgoingSend, message: Message) => Promise<Message>;

/** What the trade documents say about their sends. A message that is no document has no permit. */
export interface DocumentChecks {
  /** Refuses a document that nobody is sending right now, or not with the expected permit. */
  dispatchFor(
    owner: string,
    accountId: string,
    conversationId: string,
    clientMessageId: string,
    expected?: DocumentDispatchPermit,
  ): Promise<DocumentDispatchPermit | undefined>;
  /** The same question without waiting, right before the channel is called. */
  assertDispatchActive(permit: DocumentDispatchPermit): void;
}

/** Attempts to account a message that has left. */
interface Accounting {
  failures: number;
  nextAt: number;
  running?: Promise<void> | undefined;
}

const HOUR_MS = 3_600_000;

/** What the queue knows. The rules stand in the files beside this one. */
export class QueueState {
  readonly needs: SendingNeeds;
  readonly clock: Clock;
  readonly delayMs: number;
  readonly passes: PassTimer;
  readonly file: QueueFile;
  /** `queued`, `sending` and `sent` jobs, the oldest first. */
  jobs: SendJob[] = [];
  /** `unknown` and `failed` jobs, which wait for the user. */
  retained: SendJob[] = [];
  history: SentEntry[] = [];
  /** What older versions left in the file. */
  legacy: Pick<QueueContent, 'firstSends' | 'daily'> = {};

  /** Admissions and the user's actions, one after another. */
  readonly actions = new TaskChains();
  /** Who waits for the outcome of a job. */
  readonly callers = new Map<string, PromiseWithResolvers<Message>>();
  /** Jobs that are being written for the first time. */
  readonly admitting = new Map<string, Promise<void>>();
  /** The dispatch that holds a lane. */
  readonly dispatches = new Map<string, { job: SendJob; task: Promise<void> }>();
  readonly accounting = new Map<SendJob, Accounting>();
  /** Accounted jobs that the file still holds. */
  readonly settling = new Set<SendJob>();
  /** When the queue last sent something into a conversation, in ms. */
  readonly lastSentAt = new Map<string, number>();
  /** When a channel was last asked what became of a job, in ms. */
  readonly lastVerifiedAt = new Map<string, number>();
  readonly removedAccounts = new Set<string>();
  /** Ids of messages that the user took back. */
  readonly withdrawn = new Set<string>();
  /** Since when no pass could read the database, in ms. */
  failingSince: number | undefined;
  channels: QueueChannels | undefined;
  isClosing = false;

  constructor(needs: SendingNeeds, pass: (queue: QueueState) => Promise<void>) {
    this.needs = needs;
    this.clock = needs.clock ?? systemClock;
    this.delayMs = needs.delayMs ?? 3000;
    this.passes = new PassTimer(this.clock, () => pass(this));
    this.file = new QueueFile(needs.path, () => this.#content());
  }

  /** Ends when the file holds the queue as it is now. */
  save(): Promise<void> {
    return this.file.write();
  }

  #content(): QueueContent {
    this.history = this.recentHistory();
    return { ...this.legacy, jobs: this.jobs, failed: this.retained, history: this.history };
  }

  /** What was sent within the last hour. */
  recentHistory(): SentEntry[] {
    const anHourAgo = this.clock.now() - HOUR_MS;
    return this.history.filter(({ time }) => time > anHourAgo);
  }

  find(id: string): SendJob | undefined {
    return [...this.jobs, ...this.retained].find((job) => job.id === id);
  }

  has(job: SendJob): boolean {
    return this.jobs.includes(job) || this.retained.includes(job);
  }

  remove(job: SendJob): void {
    this.jobs = this.jobs.filter((other) => other !== job);
    this.retained = this.retained.filter((other) => other !== job);
  }

  /** Puts a job that the user or the channel has decided on behind those on their way. */
  activate(job: SendJob): void {
    if (this.jobs.includes(job)) return;
    this.remove(job);
    this.jobs.push(job);
  }

  /** Lets a caller wait for the outcome of the job. */
  expect(job: SendJob): PromiseWithResolvers<Message> {
    const callers = Promise.withResolvers<Message>();
    this.callers.set(job.id, callers);
    return callers;
  }

  /** Answers those who wait for the job. A later repeat of the send is judged anew. */
  answer(job: SendJob, outcome: Message | Error): void {
    const callers = this.callers.get(job.id);
    this.callers.delete(job.id);
    if (outcome instanceof Error) callers?.reject(outcome);
    else callers?.resolve(outcome);
  }

  isDispatching(job: SendJob): boolean {
    return this.dispatches.get(laneOf(job))?.job === job;
  }

  /** Waits for the admissions and actions asked for so far. */
  async actionsSettled(): Promise<void> {
    await this.actions.settled('queue');
    await Promise.all(this.admitting.values());
  }

  logFailure(event: string, error: unknown): void {
    const errorType = error instanceof Error ? error.name : typeof error;
    this.needs.logger.warn({ event, errorType }, 'a step of the send queue failed');
  }
}
