import { isReaction } from '../../../shared/messages/reaction.ts';
import type {
  ReceptionConversationState,
  ReceptionJob,
} from '../../../shared/reception/reception-records.ts';
import type { Message } from '../../../shared/types.ts';
import { chatTime } from '../../db/chat-time.ts';
import type { ReceptionCore } from './core.ts';
import { jobIdOf, waitsSince } from './job-keys.ts';
import { humanIntent } from './takeover.ts';

const MOST_REMEMBERED = 5000;

/** Hears live messages only. What a customer writes in one go becomes one job; nothing looks through old chats. */
export class ReceptionInbox {
  readonly #core: ReceptionCore;
  /** The same event may come twice, and must not stop the reply to itself. */
  readonly #fenced = new Set<string>();
  readonly #observed = new Set<string>();

  constructor(core: ReceptionCore) {
    this.#core = core;
  }

  async handleLive(message: Message): Promise<void> {
    if (this.#isIgnored(message)) return;
    if (message.direction === 'inbound' && !this.#fenced.has(message.id)) {
      remember(this.#fenced, message.id);
      // Before anything is read: a reply may be about to leave.
      this.#core.fences.fence(message.conversationId);
    }
    if (message.direction === 'inbound') await this.#receive(message);
    else await this.#hearColleague(message);
    remember(this.#observed, message.id);
  }

  #isIgnored(message: Message): boolean {
    const { isStopped, removedAccounts } = this.#core;
    if (isStopped || removedAccounts.has(message.accountId)) return true;
    return message.imported || isReaction(message) || this.#observed.has(message.id);
  }

  /** What went out and is none of the program's own replies was written by a person. */
  async #hearColleague({ accountId, conversationId, clientMessageId }: Message): Promise<void> {
    if (clientMessageId && (await this.#isOwnReply(accountId, conversationId, clientMessageId))) return;
    await humanIntent(this.#core, accountId, conversationId);
  }

  async #isOwnReply(accountId: string, conversationId: string, clientMessageId: string): Promise<boolean> {
    const { repository } = this.#core.needs;
    const [, kind, id = ''] = /^(reception|autochat)-([^.]+)/.exec(clientMessageId) ?? [];
    const owner = kind && (await repository.accountOfAnyOwner(accountId))?.ownerUserId;
    if (!owner) return false;
    const source =
      kind === 'reception'
        ? await this.#core.store.job(owner, id)
        : await repository.getAutoChatDraft(id, owner);
    return source?.accountId === accountId && source.conversationId === conversationId;
  }

  async #receive(message: Message): Promise<void> {
    const { conversationId } = message;
    const owner = (await this.#core.needs.repository.accountOfAnyOwner(message.accountId))?.ownerUserId;
    if (!owner) return;
    await this.#core.inChat({ owner, conversationId }, (state) => this.#takeIn(owner, message, state));
  }

  async #takeIn(owner: string, message: Message, state: ReceptionConversationState): Promise<void> {
    const { store, needs } = this.#core;
    const { accountId, conversationId } = message;
    const settings = await store.settings(owner);
    if (!settings.enabled || !settings.accountIds.includes(accountId) || message.revokedAt) return;
    if (state.paused || isFromBefore(message, settings.enabledAt, state.resumeAt)) return;
    if (await store.job(owner, jobIdOf(message))) return;

    const now = needs.clock.now();
    const earlier = (await store.activeJobs(owner, conversationId)).filter(
      ({ status }) => status !== 'dispatching',
    );
    const consumed = new Set(await store.consumedMessageIds(owner, conversationId));
    const pending = state.pendingRevision === settings.revision ? (state.pendingIds ?? []) : [];
    const messageIds = [
      ...new Set([...pending, ...earlier.flatMap((job) => job.messageIds), message.id]),
    ].filter((id) => !consumed.has(id));
    const createdAt = Math.min(now, ...earlier.map((job) => Date.parse(job.createdAt)));
    // A reply that is there already was no part of what the customer is writing now.
    const waiting = earlier.filter(({ status }) => status === 'waiting' || status === 'retrying');
    const waitingSince = Math.min(now, ...waiting.map(waitsSince));
    const job: ReceptionJob = {
      id: jobIdOf(message),
      owner,
      accountId,
      conversationId,
      messageIds,
      status: 'waiting',
      createdAt: new Date(createdAt).toISOString(),
      updatedAt: new Date(now).toISOString(),
      dueAt: Math.min(now + settings.debounceSeconds * 1000, waitingSince + settings.maxWaitSeconds * 1000),
      waitingSince: new Date(waitingSince).toISOString(),
      settingsRevision: settings.revision,
      conversationRevision: state.revision,
      reason: '合并客户连续来信',
    };
    await this.#core.saveState(owner, {
      ...state,
      pendingIds: messageIds,
      pendingRevision: settings.revision,
    });
    await this.#core.cancelJobs(owner, '客户补充了消息，重新整理回复', conversationId);
    await this.#core.saveJob(job);
  }
}

/** A channel tells the time of a message in whole seconds, by a clock of its own. */
function isFromBefore(message: Message, enabledAt: string | null, resumeAt: string): boolean {
  const begin = Math.max(Date.parse(enabledAt ?? resumeAt), Date.parse(resumeAt));
  // It can only lie ahead when the clock was wrong then, and has been corrected.
  if (begin > Date.now()) return false;
  const inChat = Math.floor(chatTime(begin) / 1000) * 1000;
  return Date.parse(message.createdAt) < begin || Date.parse(message.occurredAt) < inChat;
}

function remember(ids: Set<string>, id: string): void {
  ids.add(id);
  const [oldest] = ids;
  if (ids.size > MOST_REMEMBERED && oldest !== undefined) ids.delete(oldest);
}
