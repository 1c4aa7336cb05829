import type { AutoChatDraft, AutoChatDraftStatus } from '../../../shared/auto-chat/auto-chat-draft.ts';
import type { AutoChatSettingsInput, ComposeInput } from '../../../shared/auto-chat/auto-chat-schemas.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Message } from '../../../shared/types.ts';
import type { AutoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { trainingProfiles } from '../../db/training/training-profiles.ts';
import type { CliStatus } from '../agent-cli/cli-engine.ts';
import { type CallSuggestResult, suggestForCall } from './call-suggestions.ts';
import { type AutoChatRunSummary, type CandidateNeeds, handleInbound, runNow } from './candidates.ts';
import { type AutoChatComposeResult, compose } from './compose.ts';
import { ComposeCache } from './compose-cache.ts';
import { dismissDraft, sendDraft } from './drafts.ts';
import { resolveSettings, type SettingsNeeds, updateSettings } from './settings.ts';

interface AutoChatNeeds
  extends Omit<CandidateNeeds & SettingsNeeds, 'settingsOf' | 'profileOf' | 'countProfileHit' | 'profiles'> {
  profiles: BoundStore<typeof trainingProfiles>;
  /** Whether answers to the companion may be given a second time, where no CRM is asked. */
  cached: boolean;
}

/** Replies in the owner's own wording: drafts for unanswered chats, and words for the chat or call on the screen. */
export class AutoChatService {
  readonly #needs: CandidateNeeds & SettingsNeeds;
  readonly #running = new Set<string>();
  readonly #cache: ComposeCache<AutoChatComposeResult> | undefined;

  constructor(needs: AutoChatNeeds) {
    const { profiles } = needs;
    this.#needs = {
      ...needs,
      settingsOf: (owner, accountId) => resolveSettings(needs, owner, accountId),
      profileOf: async (owner, { profileId }) =>
        (profileId && profiles.getTrainingProfile(owner, profileId)) || null,
      countProfileHit: ({ id, ownerUserId }) => {
        profiles.recordTrainingProfileHit(ownerUserId, id).catch(() => {});
      },
    };
    // What the team's CRM knows of a customer changes without a sign.
    if (needs.cached && !needs.crm) this.#cache = new ComposeCache(needs.now);
  }

  getSettings(owner: string, accountId?: string): Promise<AutoChatSettings> {
    return resolveSettings(this.#needs, owner, accountId);
  }

  updateSettings(owner: string, input: AutoChatSettingsInput): Promise<AutoChatSettings> {
    return updateSettings(this.#needs, owner, input);
  }

  cliStatus(force = false): Promise<CliStatus> {
    return this.#needs.agent.status(force);
  }

  listDrafts(
    owner: string,
    filter: { statuses: readonly AutoChatDraftStatus[]; limit: number },
  ): Promise<AutoChatDraft[]> {
    return this.#needs.drafts.listAutoChatDrafts(owner, filter);
  }

  sendDraft(owner: string, id: string, given: { body?: string | undefined; humanConfirmed: boolean }) {
    return sendDraft(this.#needs, owner, id, given);
  }

  dismissDraft(owner: string, id: string): Promise<AutoChatDraft> {
    return dismissDraft(this.#needs, owner, id);
  }

  handleInbound(message: Message): Promise<AutoChatDraft | null> {
    return handleInbound(this.#needs, message);
  }

  /** One run of an owner at a time. */
  async runNow(owner: string, accountId?: string): Promise<AutoChatRunSummary> {
    if (this.#running.has(owner)) throw new DomainError('AUTO_CHAT_BUSY', 409, '自动聊正在运行，请稍后再试');
    this.#running.add(owner);
    try {
      return await runNow(this.#needs, owner, accountId);
    } finally {
      this.#running.delete(owner);
    }
  }

  compose(owner: string, input: ComposeInput): Promise<AutoChatComposeResult> {
    return compose(this.#needs, this.#cache, owner, input);
  }

  suggestForCall(owner: string, input: ComposeInput): Promise<CallSuggestResult> {
    return suggestForCall(this.#needs, owner, input);
  }
}
