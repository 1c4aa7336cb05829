import { setTimeout as delay } from 'node:timers/promises';
import { AI_MODEL_REQUIRED } from '../../../shared/ai-models/model-presets.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { MessageExplanation } from '../../../shared/explanations/message-explanation.ts';
import type { Message } from '../../../shared/types.ts';
import type { AiProfileSecret } from '../../db/ai-models/ai-profiles.ts';
import type {
  ContextMessage,
  ExplanationKey,
  MessageExplanationRepository,
} from '../../db/explanations/message-explanation-repository.ts';
import type { Repository } from '../../db/repository.ts';
import type { ModelCallNeeds } from '../ai-models/chat-completions.ts';
import { customerRedactor, identityRedactor } from '../ai-models/identity-redactor.ts';
import { askForExplanation } from './explanation-model.ts';

interface ExplanationNeeds extends ModelCallNeeds {
  repository: Repository;
  explanations: MessageExplanationRepository;
  now: () => number;
}

/** A little longer than a call to the model may take. */
const WAIT_MS = 32_000;
const LOOK_AGAIN_MS = 200;

interface Wish {
  providerId?: string | undefined;
  refresh: boolean;
}

/** Explains messages, each once for its owner and model: what is stored costs nothing to read again. */
export class MessageExplanationService {
  readonly #needs: ExplanationNeeds;

  constructor(needs: ExplanationNeeds) {
    this.#needs = needs;
  }

  /** No failure tells of prompt, address or key. */
  async explain(owner: string, messageId: string, wish: Wish): Promise<MessageExplanation> {
    try {
      return await this.#explain(owner, messageId, wish);
    } catch (error) {
      if (error instanceof DomainError) throw error;
      throw new DomainError('EXPLANATION_UNAVAILABLE', 503, '消息解释暂时不可用，请稍后重试');
    }
  }

  async #explain(owner: string, messageId: string, wish: Wish): Promise<MessageExplanation> {
    const { explanations } = this.#needs;
    const message = await this.#message(owner, messageId);
    const profile = await this.#profile(owner, wish.providerId);
    const key = { owner, messageId, providerId: profile.id, model: profile.model };
    if (wish.refresh) await explanations.invalidate(key);
    const stored = await explanations.read(key);
    if (stored?.question) return stored;
    const claimId = await explanations.claim(key);
    if (!claimId) return this.#waitForOther(key);
    try {
      const lines = await this.#ask(owner, message, profile);
      const explanation = await explanations.complete(key, claimId, lines);
      if (explanation?.question) return explanation;
      throw new DomainError('EXPLANATION_NOT_SAVED', 503, '解释结果未能保存，请重试');
    } catch (error) {
      await explanations.release(key, claimId);
      throw error;
    }
  }

  async #message(owner: string, id: string): Promise<Message> {
    const message = await this.#needs.repository.getMessage(owner, id);
    if (!message) throw new DomainError('MESSAGE_NOT_FOUND', 404, '消息不存在或无权查看');
    if (message.revokedAt) throw new DomainError('MESSAGE_REVOKED', 409, '已撤回的消息无法解释');
    if (!message.body.trim()) throw new DomainError('EXPLANATION_EMPTY', 422, '这条消息没有可解释的文字');
    return message;
  }

  async #profile(owner: string, wanted: string | undefined): Promise<AiProfileSecret> {
    const { repository } = this.#needs;
    const id = wanted ?? (await repository.defaultAiProviderId(owner));
    if (!id) throw new DomainError('AI_PROVIDER_NOT_CONFIGURED', 409, AI_MODEL_REQUIRED);
    const profile = await repository.getAiProfile(owner, id);
    if (profile?.kind !== 'openai') {
      throw new DomainError('AI_PROVIDER_UNAVAILABLE', 409, '所选模型不可用，请检查模型设置');
    }
    return profile;
  }

  /** Another request, perhaps of another server, is asking the model the same. */
  async #waitForOther(key: ExplanationKey): Promise<MessageExplanation> {
    const { explanations, now } = this.#needs;
    for (const end = now() + WAIT_MS; now() < end; await delay(LOOK_AGAIN_MS)) {
      const explanation = await explanations.read(key);
      if (!explanation) throw new DomainError('EXPLANATION_RETRY', 502, '上次解释未完成，请重新点击解释');
      if (explanation.question) return explanation;
    }
    throw new DomainError('EXPLANATION_PENDING', 409, '消息仍在解释中，请稍后重新打开');
  }

  /** The model reads who speaks and what they say, and learns nobody's name or number. */
  async #ask(owner: string, message: Message, profile: AiProfileSecret) {
    const { repository, explanations } = this.#needs;
    const conversation = await repository.getConversation(owner, message.conversationId);
    const redact = conversation
      ? await customerRedactor(repository, conversation, owner, 'parts')
      : identityRedactor([], 'parts');
    const item = ({ direction, body }: Pick<ContextMessage, 'direction' | 'body'>) => ({
      speaker: direction === 'inbound' ? '客户' : '本人',
      text: redact(body),
    });
    const { before, after, recent } = await explanations.context(owner, message.id);
    const facts = {
      target: item(message),
      before: before.map(item),
      after: after.map(item),
      recent: recent.map(item),
    };
    return askForExplanation(this.#needs, profile, owner, facts, redact);
  }
}
