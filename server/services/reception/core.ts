import { randomUUID } from 'node:crypto';
import type { Logger } from 'pino';
import { DomainError } from '../../../shared/domain-error.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import {
  activeJobStates,
  type ReceptionConversationState,
  type ReceptionJob,
  type ReceptionJobState,
} from '../../../shared/reception/reception-records.ts';
import type { Clock } from '../../../tools/clock.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import { now } from '../../db/records.ts';
import type { Repository } from '../../db/repository.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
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

/** Somebody else has taken the job further, and knows why. */
export class JobTaken extends DomainError {
  constructor() {
    super('RECEPTION_CANCELLED', 409, '回复已过时，禁止确认发送');
  }
}

/**
 * What the parts of reception share. Chains: "review:" with a job, "owner:" with an owner and "conversation:" with a
 * conversation, always in this order; nothing waits for a key that it holds.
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
  /** What failed in the background. Until the next start nothing is answered then, since nobody knows what was missed. */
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

  /** The state of a conversation that was never met is the one in which all begin. */
  async stateOf(owner: string, conversationId: string): Promise<ReceptionConversationState> {
    const chat = await this.store.chat(owner, conversationId);
    if (!chat) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '会话不存在');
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

  /** To be called on the conversation's chain. */
  async saveState(owner: string, state: ReceptionConversationState): Promise<void> {
    if (this.removedAccounts.has(state.accountId)) return;
    await this.store.saveState(owner, state);
    this.announce(state);
  }

  /** Whether the job's reply is still wanted, as everything stands right now. */
  async isValid(job: ReceptionJob): Promise<boolean> {
    const { owner, accountId, conversationId } = job;
    if (this.isHalted || this.removedAccounts.has(accountId)) return false;
    const settings = await this.store.settings(owner);
    if (!settings.enabled || !settings.accountIds.includes(accountId)) return false;
    if (settings.revision !== job.settingsRevision) return false;
    const state = await this.store.state(owner, conversationId);
    if (state?.paused || (state?.revision ?? 'initial') !== job.conversationRevision) return false;
    const stored = await this.store.job(owner, job.id);
    return stored !== null && isActive(stored.status);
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

  async cancel(job: ReceptionJob, reason: string): Promise<void> {
    await this.moveJob({ ...job, status: 'cancelled', reason });
  }

  /** All that the owner, or one conversation, still has under way, except what is already leaving. */
  async cancelJobs(owner: string, reason: string, conversationId?: string): Promise<void> {
    for (const job of await this.store.activeJobs(owner, conversationId)) {
      if (this.dispatching.has(job.id)) continue;
      await this.cancel(job, reason);
      await this.needs.queue.cancelReception(job.accountId, clientMessageIdOf(job));
    }
  }

  /** A person is in charge from now on, or no longer. What was written before is never answered. */
  async setPaused(
    owner: string,
    conversationId: string,
    paused: boolean,
    reason: string,
  ): Promise<ReceptionConversationState> {
    await this.stateOf(owner, conversationId);
    this.fences.fence(conversationId);
    return this.chains.run(`conversation:${conversationId}`, async () => {
      const state = {
        ...(await this.stateOf(owner, conversationId)),
        paused,
        reason: paused ? reason : '',
        needsHuman: paused,
        revision: randomUUID(),
        // By the clock that stamps the messages.
        resumeAt: now(),
        pendingIds: [],
      };
      await this.saveState(owner, state);
      await this.cancelJobs(owner, paused ? reason : '已恢复接待，等待客户新消息', conversationId);
      return state;
    });
  }

  /** The job ends, and a person is to see to the customer. */
  async handOff(job: ReceptionJob, reason: string, summary = ''): Promise<void> {
    const { owner, conversationId } = job;
    await this.chains.run(`conversation:${conversationId}`, async () => {
      if (!(await this.isValid(job))) return this.cancel(job, '任务已被接管或取消');
      this.fences.fence(conversationId);
      const state = await this.stateOf(owner, conversationId);
      await this.saveState(owner, {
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

  /** The message that the job has sent, or tried to. */
  sentMessage(job: ReceptionJob) {
    return this.needs.repository.findMessageByIdempotency(job.accountId, null, clientMessageIdOf(job));
  }

  announce({ accountId, conversationId }: { accountId: string; conversationId: string }): void {
    this.needs.publish('reception.changed', accountId, { conversationId });
  }
}

function isActive(status: ReceptionJobState): boolean {
  return activeJobStates.some((active) => active === status);
}
