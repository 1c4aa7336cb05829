import { DomainError } from '../../../shared/domain-error.ts';
import type {
  ReceptionConversationState,
  ReceptionJob,
  ReceptionOverview,
} from '../../../shared/reception/reception-records.ts';
import type { ReceptionSettings } from '../../../shared/reception/settings-schema.ts';
import type { Message } from '../../../shared/types.ts';
import type { SendCommand } from '../../providers/channel-provider.ts';
import type { ReceptionHooks } from '../../providers/send-intent.ts';
import { approveReview } from './approval.ts';
import { ReceptionCore, type ReceptionNeeds } from './core.ts';
import { ReceptionInbox } from './inbox.ts';
import { settleAfterRestart } from './restart.ts';
import { withReviewSigns } from './review-sign.ts';
import { beforeDispatch } from './send-guard.ts';
import { saveReceptionSettings } from './settings.ts';
import {
  accountDisconnected,
  forgetAccount,
  humanIntent,
  resumeAccount,
  suspendAccount,
} from './takeover.ts';
import { ReceptionTick } from './tick.ts';

/**
 * Answers customers while nobody is at the desk. What they write becomes jobs in the database; each ends in one reply, of
 * which a real channel sends only what a person has confirmed.
 */
export class ReceptionService implements ReceptionHooks {
  readonly #core: ReceptionCore;
  readonly #inbox: ReceptionInbox;
  readonly #tick: ReceptionTick;

  constructor(needs: ReceptionNeeds) {
    this.#core = new ReceptionCore(needs);
    this.#inbox = new ReceptionInbox(this.#core);
    this.#tick = new ReceptionTick(this.#core);
  }

  async initialize(): Promise<void> {
    await settleAfterRestart(this.#core);
    await this.#inbox.findUnheard();
    this.#tick.start();
  }

  settings(owner: string): Promise<ReceptionSettings> {
    return this.#core.store.settings(owner);
  }

  saveSettings(owner: string, input: unknown): Promise<ReceptionSettings> {
    return saveReceptionSettings(this.#core, owner, input);
  }

  /** Of all chats; a chat that is open asks again and again, and only for itself. */
  async overview(owner: string, conversationId?: string): Promise<ReceptionOverview> {
    const { store, lastError } = this.#core;
    const jobs = await store.jobs(owner, conversationId);
    const states = await store.shownStates(owner, conversationId);
    const names = new Map(states.map(({ conversationId, contactName }) => [conversationId, contactName]));
    return {
      settings: await store.settings(owner),
      states: withReviewSigns(states, jobs),
      jobs: jobs.map((job) => ({ ...job, contactName: names.get(job.conversationId) })),
      error: lastError,
    };
  }

  async state(owner: string, conversationId: string): Promise<ReceptionConversationState> {
    const stored = (await this.#core.stateOf(owner, conversationId)) ?? refuseChat();
    const [state = stored] = withReviewSigns(
      [stored],
      await this.#core.store.activeJobs(owner, conversationId),
    );
    return state;
  }

  async setPaused(
    owner: string,
    conversationId: string,
    paused: boolean,
    reason = '业务员已接管',
  ): Promise<ReceptionConversationState> {
    // Before anything stops there: it may be somebody else's.
    await this.state(owner, conversationId);
    return (await this.#core.setPaused({ owner, conversationId }, paused, reason)) ?? refuseChat();
  }

  approveReview(owner: string, jobId: string, reply?: string): Promise<ReceptionJob> {
    return approveReview(this.#core, owner, jobId, reply);
  }

  /** Never fails, and neither does the next one. */
  async handleLive(message: Message): Promise<void> {
    await this.#inbox.handleLive(message).catch((error) => {
      return this.#core.contain(message, error, '未能处理实时消息，请检查本地服务');
    });
  }

  /** Never fails either. To be told of every message that is stored, also of those that wake nobody. */
  async handleStored(message: Message): Promise<void> {
    // Begins a moment later: a live message is told once more, right after this.
    const handled = this.#core.chains.run(`message:${message.id}`, () => this.#inbox.handleStored(message));
    await handled.catch((error) => this.#core.warn(error));
  }

  accountDisconnected(accountId: string): Promise<void> {
    return accountDisconnected(this.#core, accountId);
  }

  suspendAccount(accountId: string, conversations: readonly string[]): Promise<void> {
    return suspendAccount(this.#core, accountId, conversations);
  }

  resumeAccount(accountId: string): Promise<void> {
    return resumeAccount(this.#core, accountId);
  }

  forgetAccount(owner: string, accountId: string): Promise<void> {
    return forgetAccount(this.#core, owner, accountId);
  }

  async forgetChat(owner: string, conversationId: string): Promise<void> {
    this.#core.fences.fence(conversationId);
    await this.#core.inChat({ owner, conversationId }, async () => {});
  }

  receptionGuard(command: SendCommand, preflight: boolean): Promise<() => void> {
    return beforeDispatch(this.#core, command, preflight);
  }

  manualIntent(accountId: string, conversationId: string): Promise<void> {
    return humanIntent(this.#core, accountId, conversationId);
  }

  /** Only in the demo, and only where reception has nothing to do with the account. */
  async legacyAllowed(accountId: string): Promise<boolean> {
    const account = await this.#core.needs.repository.accountOfAnyOwner(accountId);
    if (!account?.ownerUserId || account.provider !== 'demo') return false;
    const { enabled, accountIds } = await this.settings(account.ownerUserId);
    return !enabled && !accountIds.includes(accountId);
  }

  /** Begins no reply any more. What is being written is given up, what is leaving is not. */
  stop(): void {
    this.#core.isStopped = true;
    this.#tick.stop();
    this.#core.fences.abortAll();
  }

  async close(): Promise<void> {
    await Promise.all(this.#core.running.values());
    await this.#core.chains.idle();
  }
}

function refuseChat(): never {
  throw new DomainError('CONVERSATION_NOT_FOUND', 404, '会话不存在');
}
