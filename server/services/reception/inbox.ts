import { isReaction } from '../../../shared/messages/reaction.ts';
import {
  isServed,
  type ReceptionConversationState,
  type ReceptionJob,
} from '../../../shared/reception/reception-records.ts';
import type { Message } from '../../../shared/types.ts';
import { chatTime } from '../../db/chat-time.ts';
import type { ReceptionCore } from './core.ts';
import { jobIdOf, waitsSince } from './job-keys.ts';
import { toConfirm } from './review-sign.ts';
import { humanIntent, prepareLater } from './takeover.ts';

const MOST_REMEMBERED = 5000;
/** A phone that is linked anew brings years. WhatsApp itself keeps messages for as long as this. */
const NEWS_MS = 30 * 24 * 60 * 60_000;

/** What a customer writes live, in one go, becomes one job. Old messages bring none about. */
export class ReceptionInbox {
  readonly #core: ReceptionCore;
  /** The same event may come twice, and must not stop the reply to itself. */
  readonly #heard = new Set<string>();
  readonly #observed = new Set<string>();

  constructor(core: ReceptionCore) {
    this.#core = core;
  }

  async handleLive(message: Message): Promise<void> {
    if (this.#core.isStopped || this.#isIgnored(message)) return;
    const isNew = !this.#heard.has(message.id);
    remember(this.#heard, message.id);
    // Before anything is read: a reply may be about to leave.
    if (message.direction === 'inbound' && isNew) this.#core.fences.fence(message.conversationId);
    if (message.direction === 'inbound') await this.#receive(message);
    else await this.#hearColleague(message);
    remember(this.#observed, message.id);
  }

  /**
   * What was said while the connection was lost comes late, and wakes nobody. A reply that is there is looked at anew. Where
   * there is none, the chat says whether the customer waits: somebody may have answered on the phone.
   */
  async handleStored(message: Message): Promise<void> {
    const { accountId, conversationId, clientMessageId, occurredAt } = message;
    if (clientMessageId || this.#heard.has(message.id) || this.#isIgnored(message)) return;
    if (Date.parse(occurredAt) < this.#newsBegin()) return;
    // As for a live one: a reply may be about to leave.
    this.#core.fences.fence(conversationId);
    const { store, needs } = this.#core;
    const owner = (await needs.repository.accountOfAnyOwner(accountId))?.ownerUserId;
    if (!owner) return;
    // A phone that is linked brings thousands, mostly to owners without reception.
    const isMet = (await store.state(owner, conversationId)) !== null;
    if (!isMet && !isServed(await store.settings(owner), accountId)) return;
    await this.#core.inChat({ owner, conversationId }, async (state) => {
      if (!(await this.#lookAgain(owner, conversationId))) await this.#signUnheard(owner, state);
    });
  }

  /** Has what is under way in a chat prepared anew. False when there is nothing. */
  async #lookAgain(owner: string, conversationId: string): Promise<boolean> {
    const jobs = await this.#core.store.activeJobs(owner, conversationId);
    for (const job of jobs) await prepareLater(this.#core, job, '断线期间有新消息，重新核对回复');
    return jobs.length > 0;
  }

  /**
   * For the start. What customers wrote while the last run ended may have been stored without anybody hearing of it: their
   * chats get a sign. Earlier versions stored one for a reply that waited, which may be long gone.
   */
  async findUnheard(): Promise<void> {
    for (const owner of await this.#core.store.owners()) {
      // Settings that can't be read have their words wherever they are asked for, and end no start.
      await this.#findUnheardOf(owner).catch((error) => this.#core.warn(error));
    }
  }

  async #findUnheardOf(owner: string): Promise<void> {
    const { store } = this.#core;
    const { enabled, accountIds } = await store.settings(owner);
    const since = new Date(this.#newsBegin()).toISOString();
    const chats = new Set(enabled ? await store.unreadChats(owner, accountIds, since) : []);
    for (const { conversationId, needsHuman, reason } of await store.states(owner)) {
      if (reason === toConfirm) chats.add(conversationId);
      else if (needsHuman) chats.delete(conversationId);
    }
    for (const conversationId of chats) {
      await this.#core.inChat({ owner, conversationId }, async (state) => {
        // Another server on the same database may be at it.
        const jobs = await store.activeJobs(owner, conversationId);
        if (jobs.length === 0) await this.#signUnheard(owner, state);
      });
    }
  }

  /** For a chat in which nothing is under way. Whom reception would not have answered gets no new sign either. */
  async #signUnheard(owner: string, state: ReceptionConversationState): Promise<void> {
    if (state.paused) return;
    if (state.needsHuman || (await this.#isUnheard(owner, state))) {
      await this.#core.signUnanswered(owner, state);
    }
  }

  async #isUnheard(
    owner: string,
    { accountId, conversationId, resumeAt }: ReceptionConversationState,
  ): Promise<boolean> {
    const { store, needs } = this.#core;
    const settings = await store.settings(owner);
    if (!isServed(settings, accountId)) return false;
    const messages = await needs.repository.receptionMessages(owner, conversationId);
    const answered = messages.findLastIndex(({ direction }) => direction === 'outbound');
    return messages.slice(answered + 1).some(
      (message) =>
        !message.imported &&
        Date.parse(message.occurredAt) >= this.#newsBegin() &&
        !isFromBefore(message, this.#past(settings.enabledAt)) &&
        // Whoever handed the chat back has seen what was there, not what had only been said by then.
        Date.parse(message.createdAt) >= this.#past(resumeAt),
    );
  }

  /** A time that lies ahead was noted while the clock was wrong, and counts as none. */
  #past(time: string | null): number {
    const noted = Date.parse(time ?? '');
    return noted <= Date.parse(this.#core.store.now()) ? noted : 0;
  }

  #newsBegin(): number {
    return chatTime(this.#core.needs.clock.now()) - NEWS_MS;
  }

  #isIgnored(message: Message): boolean {
    if (this.#core.removedAccounts.has(message.accountId)) return true;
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
        : await repository.getAutoChatDraft(owner, id);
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
    if (!isServed(settings, accountId) || message.revokedAt) return;
    if (state.paused) return;
    const begin = Math.max(this.#past(settings.enabledAt), this.#past(state.resumeAt));
    if (isFromBefore(message, begin)) {
      // It was under way while a person handed the chat back, who has not seen it.
      const isUnseen = Date.parse(message.createdAt) >= begin;
      if (isUnseen && !(await this.#lookAgain(owner, conversationId))) {
        await this.#core.signUnanswered(owner, state);
      }
      return;
    }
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
function isFromBefore({ createdAt, occurredAt }: Message, begin: number): boolean {
  return Date.parse(createdAt) < begin || Date.parse(occurredAt) < Math.floor(chatTime(begin) / 1000) * 1000;
}

function remember(ids: Set<string>, id: string): void {
  ids.add(id);
  const [oldest] = ids;
  if (ids.size > MOST_REMEMBERED && oldest !== undefined) ids.delete(oldest);
}
