import { randomUUID } from 'node:crypto';
import type { Logger } from 'pino';
import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend, mayHaveLeft } from '../../../shared/messages/send-state.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import {
  activeJobStates,
  isServed,
  isUnderWay,
  type ReceptionConversationState,
  type ReceptionJob,
  type ReceptionJobState,
} from '../../../shared/reception/reception-records.ts';
import type { Clock } from '../../../tools/clock.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { Repository } from '../../db/repository.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
import { wasRefused } from '../../providers/send-outcome.ts';
import type { ModelCallNeeds } from '../ai-models/chat-completions.ts';
import type { SendProtection } from '../sending/send-protection.ts';
import type { ContextNeeds, ReceptionContext } from './decision/context.ts';
import { ReceptionFences, type RunFence } from './fences.ts';
import { clientMessageIdOf } from './job-keys.ts';

export interface ReceptionNeeds extends Omit<ContextNeeds, 'now'>, Omit<ModelCallNeeds, 'repository'> {
  repository: Repository;
  channels: Pick<ProviderManager, 'sendMessage' | 'sendMedia'>;
  queue: Pick<SendProtection, 'cancelReception'>;
  publish: PublishEvent;
  logger: Logger;
  clock: Clock;
  /** Switches the owner's auto-chat off: the two never answer side by side. */
  stopAutoChat: (owner: string) => Promise<void>;
}

/** One go at a job, from its context to its message. */
export interface Run {
  job: ReceptionJob;
  fence: RunFence;
  phase: 'context' | 'model' | 'send';
  context?: ReceptionContext;
}

/** The reply no longer fits what it was written for. */
export class ReplyOutdated extends DomainError {
  constructor(message = '回复已过时，禁止确认发送') {
    super('RECEPTION_CANCELLED', 409, message);
  }
}

/** Somebody else has taken the job further, and knows why. */
export class JobTaken extends ReplyOutdated {}

/**
 * What the parts of reception share. Chains: "message:" with a stored message, "review:" with a job, "owner:" with an owner
 * and "conversation:" with a conversation, always in this order; nothing waits for a key that it holds.
 */
export class ReceptionCore {
  readonly needs: ReceptionNeeds & ContextNeeds;
  readonly fences = new ReceptionFences();
  readonly chains = new TaskChains();
  /** By conversation. */
  readonly running = new Map<string, Promise<void>>();
  /** Jobs whose message the channel is sending: they can't be called off any more, nor tried again. */
  readonly dispatching = new Set<string>();
  readonly removedAccounts = new Set<string>();
  isStopped = false;
  /** Why everything stands still, as `halt` says. */
  lastError = '';

  constructor(needs: ReceptionNeeds) {
    this.needs = { ...needs, now: () => needs.clock.now() };
  }

  get store(): ReceptionNeeds['store'] {
    return this.needs.store;
  }

  get isHalted(): boolean {
    return this.isStopped || this.lastError !== '';
  }

  /** The state of a chat that was never met is the one in which all begin. Null for one that is gone. */
  async stateOf(owner: string, conversationId: string): Promise<ReceptionConversationState | null> {
    const chat = await this.store.chat(owner, conversationId);
    if (!chat) return null;
    return (
      (await this.store.state(owner, conversationId)) ?? {
        conversationId,
        accountId: chat.accountId,
        paused: false,
        reason: '',
        revision: 'initial',
        resumeAt: '1970-01-01T00:00:00Z',
        summary: '',
        needsHuman: false,
      }
    );
  }

  /**
   * Works on what is known of a chat, one after the other. Null when there is nothing to work on: the chat is gone, or its
   * account is being removed.
   */
  inChat<Result>(
    { owner, conversationId }: Pick<ReceptionJob, 'owner' | 'conversationId'>,
    work: (state: ReceptionConversationState) => Promise<Result>,
  ): Promise<Result | null> {
    return this.chains.run(`conversation:${conversationId}`, async () => {
      const state = await this.stateOf(owner, conversationId);
      if (!state) await this.#forgetChat(owner, conversationId);
      return state && !this.removedAccounts.has(state.accountId) ? work(state) : null;
    });
  }

  /** Nothing waits there any more. The customer may bring the chat back, though: who has taken it over keeps it. */
  async #forgetChat(owner: string, conversationId: string): Promise<void> {
    await this.cancelJobs(owner, '会话已删除', conversationId);
    const state = await this.store.state(owner, conversationId);
    if (!state) return;
    const ended = { needsHuman: false, reason: '', pendingIds: [] };
    await this.saveState(owner, { ...state, ...(!state.paused && ended) });
  }

  /** To be called inside `inChat`. */
  async saveState(owner: string, state: ReceptionConversationState): Promise<void> {
    await this.store.saveState(owner, state);
    this.announce(state);
  }

  /** Whether the job's reply is still wanted, as everything stands right now. */
  async isValid(job: ReceptionJob): Promise<boolean> {
    const { owner, accountId, conversationId } = job;
    if (this.isHalted || this.removedAccounts.has(accountId)) return false;
    const settings = await this.store.settings(owner);
    if (!isServed(settings, accountId) || settings.revision !== job.settingsRevision) return false;
    const state = await this.store.state(owner, conversationId);
    if (state?.paused || (state?.revision ?? 'initial') !== job.conversationRevision) return false;
    const stored = await this.store.job(owner, job.id);
    return stored !== null && isUnderWay(stored);
  }

  async saveJob(job: ReceptionJob): Promise<ReceptionJob> {
    if (this.removedAccounts.has(job.accountId)) return job;
    const saved = await this.store.saveJob(job);
    this.announce(saved);
    return saved;
  }

  /** Null when the stored job is in none of these states any more. */
  async moveJob(
    job: ReceptionJob,
    from: readonly ReceptionJobState[] = activeJobStates,
  ): Promise<ReceptionJob | null> {
    const moved = await this.store.moveJob(job, from);
    if (moved) this.announce(moved);
    return moved;
  }

  /** Takes the run's job further, and ends the run if somebody else has done so. */
  async advance(run: Run, changes: Partial<ReceptionJob>): Promise<void> {
    const moved = await this.moveJob({ ...run.job, ...changes }, [run.job.status]);
    if (!moved) throw new JobTaken();
    run.job = moved;
  }

  /** For a job whose place another one takes, or a person. False when somebody else has ended it. */
  async cancel(job: ReceptionJob, reason: string): Promise<boolean> {
    if (!(await this.moveJob({ ...job, status: 'cancelled', reason }))) return false;
    await this.needs.queue.cancelReception(job.accountId, clientMessageIdOf(job));
    return true;
  }

  /** All that a chat still has under way, except what is already leaving. */
  async cancelJobs(owner: string, reason: string, conversationId: string): Promise<void> {
    for (const job of await this.store.activeJobs(owner, conversationId)) {
      if (!this.dispatching.has(job.id)) await this.cancel(job, reason);
    }
  }

  /** For a job whose place nothing takes. If the customer still waits, the chat says so. */
  async giveUp(job: ReceptionJob, reason: string): Promise<void> {
    await this.inChat(job, (state) => this.#giveUp(job, reason, state));
  }

  async #giveUp(job: ReceptionJob, reason: string, state: ReceptionConversationState): Promise<void> {
    if (this.dispatching.has(job.id) || !(await this.cancel(job, reason)) || state.paused) return;
    await this.signUnanswered(job.owner, state);
  }

  /** Nothing is under way there, and nobody has taken over: who spoke last tells whether the customer still waits. */
  async signUnanswered(owner: string, state: ReceptionConversationState): Promise<void> {
    const last = (await this.needs.repository.receptionMessages(owner, state.conversationId)).at(-1);
    const needsHuman = last?.direction === 'inbound';
    const reason = needsHuman ? '客户仍在等待回复，请人工处理' : '';
    if (needsHuman === state.needsHuman && reason === state.reason) return;
    await this.saveState(owner, { ...state, needsHuman, reason });
  }

  /** The same for all that the owner has under way, when its grounds have changed. */
  async giveUpAll(owner: string, reason: string): Promise<void> {
    for (const job of await this.store.activeJobs(owner)) await this.giveUp(job, reason);
  }

  /** A person is in charge from now on, or no longer. What was written before is never answered. */
  setPaused(
    { owner, conversationId }: Pick<ReceptionJob, 'owner' | 'conversationId'>,
    paused: boolean,
    reason: string,
    { takenOver = false, ended }: { takenOver?: boolean; ended?: ReceptionJob } = {},
  ): Promise<ReceptionConversationState | null> {
    this.fences.fence(conversationId);
    return this.inChat({ owner, conversationId }, async (before) => {
      const state = {
        ...before,
        paused,
        reason: paused ? reason : '',
        takenOver,
        needsHuman: paused,
        revision: randomUUID(),
        resumeAt: this.store.now(),
        pendingIds: [],
      };
      await this.saveState(owner, state);
      if (ended) await this.#noteEnd(ended);
      await this.cancelJobs(owner, paused ? reason : '已恢复接待，等待客户新消息', conversationId);
      return state;
    });
  }

  /**
   * The customer is a person's once this job has ended. The chat says so first: what a crash leaves unfinished is settled
   * again by the next start, a job that has ended is not.
   */
  async endForPerson(ended: ReceptionJob, reason: string): Promise<void> {
    const state = await this.setPaused(ended, true, reason, { ended });
    if (!state) await this.#noteEnd(ended);
  }

  /** A reply that was called off stays so; one that may have left is never hidden. */
  async #noteEnd(job: ReceptionJob): Promise<void> {
    if (job.status === 'failed') await this.moveJob(job);
    else await this.saveJob(job);
  }

  /** The job ends, and a person is to see to the customer. */
  async handOff(job: ReceptionJob, reason: string, summary = ''): Promise<void> {
    await this.inChat(job, async (state) => {
      if (!(await this.isValid(job))) return this.#giveUp(job, '任务已被接管或取消', state);
      this.fences.fence(job.conversationId);
      await this.saveState(job.owner, {
        ...state,
        paused: true,
        needsHuman: true,
        reason,
        summary: summary || state.summary,
        revision: randomUUID(),
      });
      await this.moveJob({ ...job, status: 'handoff', reason, summary });
    });
  }

  /**
   * For a failure that nobody has expected. A person sees to this one customer, and the others are answered as before;
   * only when not even that can be stored does everything stand still.
   */
  async contain(
    { accountId, conversationId }: Pick<ReceptionJob, 'accountId' | 'conversationId'>,
    error: unknown,
    words: string,
  ): Promise<void> {
    this.warn(error);
    try {
      const owner = (await this.needs.repository.accountOfAnyOwner(accountId))?.ownerUserId;
      if (owner) await this.setPaused({ owner, conversationId }, true, '处理客户来信时出错，请人工回复');
    } catch (failure) {
      this.halt(failure, words);
    }
  }

  /** The store can't be read or written. Until the next start nothing is answered, since nobody knows what was missed. */
  halt(error: unknown, words: string): void {
    this.lastError = words;
    this.warn(error);
  }

  warn(error: unknown): void {
    this.needs.logger.warn({ event: 'reception_inbox_failed', err: error }, 'AI 接待任务处理失败');
  }

  /** What became of the job's message. The channel's refusal is certain, also of one that was already leaving. */
  async outcomeOf(job: ReceptionJob) {
    const { repository } = this.needs;
    const message = await repository.findMessageByIdempotency(job.accountId, null, clientMessageIdOf(job));
    const mayBeLeaving = job.status === 'dispatching' || this.dispatching.has(job.id);
    let outcome: 'sent' | 'uncertain' | 'unsent' = 'unsent';
    if (message ? mayHaveLeft(message) && !wasRefused(message) : mayBeLeaving) outcome = 'uncertain';
    if (confirmedSend(message)) outcome = 'sent';
    return { outcome, messageId: message?.id };
  }

  announce({ accountId, conversationId }: { accountId: string; conversationId: string }): void {
    this.needs.publish('reception.changed', accountId, { conversationId });
  }
}
