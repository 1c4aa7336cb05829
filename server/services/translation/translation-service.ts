import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { AI_MODEL_REQUIRED } from '../../../shared/ai-models/model-presets.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { isWritten } from '../../../shared/messages/own-words.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { RefusalCode } from '../../../shared/refusal-code.ts';
import { detectLanguage, sourceLanguageFor } from '../../../shared/translation/detect-language.ts';
import type {
  DraftTranslation,
  DraftTranslationInput,
  MessageTranslationInput,
} from '../../../shared/translation/translation-inputs.ts';
import type { Message, Translation, TranslationPreference } from '../../../shared/types.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { AiProfileSecret } from '../../db/ai-models/ai-profiles.ts';
import type { Repository } from '../../db/repository.ts';
import { ModelCallError, type ModelCallNeeds } from '../ai-models/chat-completions.ts';
import { askModel, type TranslatedText, translateText } from './translate-text.ts';
import { isTranslatable, sameLanguage } from './translation-filter.ts';

interface TranslationNeeds extends ModelCallNeeds {
  repository: Repository;
  publish: PublishEvent;
  /** The pauses before a call is repeated. */
  retryAfterMs?: number[];
}

type Target = Pick<TranslationPreference, 'targetLanguage' | 'providerId'>;

/** Translates messages, each once for all who read it, and texts that are still to be sent. */
export class TranslationService {
  readonly #needs: Required<TranslationNeeds>;
  readonly #running = new Map<string, Promise<Translation | null>>();
  /** Customers write many short lines, and services refuse many requests at once. */
  readonly #incoming = new TaskChains();

  constructor(needs: TranslationNeeds) {
    this.#needs = { retryAfterMs: [500, 1500], ...needs };
  }

  /** Translates what a customer has just written, if the account's owner wants that and has a model. */
  async processIncoming(message: Message): Promise<Translation | null> {
    const { repository } = this.#needs;
    if (message.imported || message.direction !== 'inbound' || !isWritten(message)) return null;
    const owner = await repository.getMessageOwnerUserId(message.id);
    if (!owner) return null;
    return this.#incoming.run(message.conversationId, async () => {
      const preference = await repository.getTranslationPreference(owner);
      return preference.autoTranslate ? this.#translate(owner, message, preference, 'automatic') : null;
    });
  }

  /**
   * Translates an owner's message on request; null when there is nothing to translate. The translation is still pending
   * when another server works on it.
   */
  async translate(
    owner: string,
    message: Message,
    { targetLanguage, providerId, automatic }: MessageTranslationInput,
  ): Promise<Translation | null> {
    const preference = await this.#needs.repository.getTranslationPreference(owner);
    const target = {
      targetLanguage: targetLanguage ?? preference.targetLanguage,
      providerId: providerId ?? preference.providerId,
    };
    return this.#translate(owner, message, target, automatic ? 'automatic' : 'manual');
  }

  /** Stores nothing: the text belongs to its writer until it is sent. */
  async translateDraft(owner: string, draft: DraftTranslationInput): Promise<DraftTranslation> {
    const { text, targetLanguage, providerId } = draft;
    const sourceLanguage = draftLanguage(text);
    const unchanged = { text, sourceLanguage, targetLanguage };
    if (!isTranslatable(text) || sameLanguage(sourceLanguage, targetLanguage)) return unchanged;
    const preference = await this.#needs.repository.getTranslationPreference(owner);
    const profile = await this.#profile(owner, providerId ?? preference.providerId);
    if (!profile) throw modelRequired('AI_PROVIDER_NOT_CONFIGURED');
    const languages = { source: sourceLanguage, target: targetLanguage };
    try {
      const translated = await translateText(this.#needs, profile, owner, { text, ...languages });
      // Who cannot read it would send half an answer.
      if (translated.isCut) throw new Error('模型回复被截断');
      return { ...unchanged, text: translated.text };
    } catch (error) {
      const reason = (error instanceof Error && error.message) || '翻译服务无响应';
      throw new DomainError('DRAFT_TRANSLATION_FAILED', 502, `草稿翻译失败：${reason}`);
    }
  }

  /** One answer of the owner's model to a question that asks for JSON, which the caller reads from `content`. */
  async completeStructuredJson(owner: string, providerId: string, system: string, user: string) {
    const profile = await this.#needs.repository.getAiProfile(owner, providerId);
    if (!profile) throw new Error('AI Provider is unavailable');
    if (profile.kind !== 'openai') {
      throw new Error('Mock Provider cannot run commercial customer analysis');
    }
    const { text: content, tokenUsage } = await askModel(this.#needs, profile, owner, system, user);
    return { content, tokenUsage, model: profile.model };
  }

  async #translate(
    owner: string,
    message: Message,
    { targetLanguage, providerId }: Target,
    trigger: Translation['trigger'],
  ): Promise<Translation | null> {
    const sourceLanguage = sourceLanguageOf(message, targetLanguage);
    if (!isTranslatable(message.body) || sameLanguage(sourceLanguage, targetLanguage)) return null;
    const profile = await this.#profile(owner, providerId);
    if (!profile && trigger === 'automatic') return null;
    if (!profile) throw modelRequired('AI_PROVIDER_NOT_CONFIGURED');
    const translation = await this.#needs.repository.createPendingTranslation({
      messageId: message.id,
      sourceLanguage,
      targetLanguage,
      profileId: profile.id,
      model: profile.model,
      trigger,
    });
    const { id, status } = translation;
    if (status === 'translated') return translation;
    const running =
      this.#running.get(id) ??
      this.#run(translation, trigger, message, owner, profile).finally(() => this.#running.delete(id));
    this.#running.set(id, running);
    return running;
  }

  /** The model service of this id, else the owner's default one; null when there is none. */
  async #profile(owner: string, providerId: string | null): Promise<AiProfileSecret | null> {
    const { repository } = this.#needs;
    const id = providerId ?? (await repository.defaultAiProviderId(owner));
    if (!id) return null;
    const profile = await repository.getAiProfile(owner, id);
    if (!profile) throw modelRequired('AI_PROVIDER_UNAVAILABLE');
    return profile;
  }

  /** The lease keeps other servers from asking the model too. One that is lost meanwhile leaves the row to its heir. */
  async #run(
    { id, sourceLanguage, targetLanguage }: Translation,
    trigger: Translation['trigger'],
    { body, accountId }: Message,
    owner: string,
    profile: AiProfileSecret,
  ): Promise<Translation | null> {
    const { repository, publish } = this.#needs;
    const attempt = randomUUID();
    const isClaimed = await repository.claimTranslation(id, attempt, trigger === 'manual');
    const claimed = await repository.getTranslation(id);
    if (!isClaimed || !claimed) return claimed;
    publish('translation.started', accountId, claimed);
    const text = { text: body, source: sourceLanguage ?? 'en', target: targetLanguage };
    const result = await this.#withRetries(() => translateText(this.#needs, profile, owner, text)).then(
      ({ text: translated, isCut, tokenUsage }) => {
        // What is missing may be the price.
        const marked = isCut ? `${translated}…\n（模型回复被截断，译文不完整）` : translated;
        return repository.completeTranslation(id, marked, tokenUsage, attempt);
      },
      (error: unknown) => repository.failTranslation(id, failureText(error), attempt),
    );
    if (result?.status === 'translated') publish('translation.completed', accountId, result);
    if (result?.status === 'failed') publish('translation.failed', accountId, result);
    return result;
  }

  async #withRetries(translate: () => Promise<TranslatedText>): Promise<TranslatedText> {
    for (const waitMs of this.#needs.retryAfterMs) {
      try {
        return await translate();
      } catch (error) {
        if (!isTransient(error)) throw error;
      }
      await delay(waitMs);
    }
    return translate();
  }
}

/** The guess falls back to English, so there what the channel knew is worth more. */
function sourceLanguageOf({ body, sourceLanguage }: Message, targetLanguage: string): string {
  return (detectLanguage(body) === 'en' && sourceLanguage) || sourceLanguageFor(targetLanguage, body);
}

/** A Chinese text that names the customer in their own letters would pass for one in their language. */
function draftLanguage(text: string): string {
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0;
  return count(/\p{Script=Han}/gu) > count(/[\u3040-\u30ff]/g) ? 'zh' : detectLanguage(text);
}

function isTransient(error: unknown): boolean {
  if (!(error instanceof ModelCallError)) return false;
  return error.reason === 'timeout' || [429, 502, 503, 504].includes(error.status ?? 0);
}

function failureText(error: unknown): string {
  return error instanceof Error ? error.message : 'Unknown translation error';
}

function modelRequired(code: RefusalCode): DomainError {
  return new DomainError(code, 409, AI_MODEL_REQUIRED);
}
