import { inferConversationStage } from '../../../shared/conversations/sales-stage.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type {
  AnalysisResult,
  ConversationAnalysis,
  ConversationIntelligence,
} from '../../../shared/intelligence/conversation-analysis.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { AnswerLanguage } from '../../../shared/translation/languages.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { automationSettings } from '../../db/automation/automation-settings.ts';
import type { bindStores } from '../../db/bind-stores.ts';
import type { AnalysedMessage, analysedMessages } from '../../db/intelligence/analysed-messages.ts';
import type { Repository } from '../../db/repository.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { customerRedactor } from '../ai-models/identity-redactor.ts';
import { redLinesOf } from '../ai-models/red-lines.ts';
import type { CustomerLanguage } from '../translation/customer-language.ts';
import type { TranslationService } from '../translation/translation-service.ts';
import {
  analyzeMessages,
  conclusionsOf,
  type Findings,
  intentRules,
  shortHash,
  tellsOtherLanguage,
} from './intent-rules.ts';
import { AI_PROMPT_VERSION, analyzeMessagesWithAi } from './model-analysis.ts';
import { applyTraitFeedback } from './trait-feedback.ts';

const RULES_VERSION = 'rules-v2';

interface IntelligenceNeeds {
  repository: Repository;
  workbench: Pick<WorkbenchRepository, 'getSettings'>;
  messages: ReturnType<typeof bindStores<[typeof analysedMessages]>>;
  automation: Pick<ReturnType<typeof bindStores<[typeof automationSettings]>>, 'getAutomationSettings'>;
  /** Without it the rules decide alone. */
  translation?: Pick<TranslationService, 'completeStructuredJson'>;
  customerLanguage: CustomerLanguage;
  publish: PublishEvent;
  now: () => number;
}

type Origin = Pick<ConversationAnalysis, 'engine' | 'model' | 'promptVersion' | 'error'>;

interface Chat {
  conversation: Conversation;
  messages: AnalysedMessage[];
  language: AnswerLanguage | undefined;
  /** There are messages, but all of them come from an export. */
  isOnlyImported: boolean;
  changedAt: number;
  readAt: number;
}

/** Says of a chat what the customer wants, how sure that is, and what to do next. */
export class ConversationIntelligenceService {
  readonly #needs: IntelligenceNeeds;

  constructor(needs: IntelligenceNeeds) {
    this.#needs = needs;
  }

  /** Analyses the chat anew; by the rules alone, or also by a model if the owner wants that. */
  async analyzeConversation(
    owner: string,
    conversationId: string,
    { forceRules = false } = {},
  ): Promise<AnalysisResult> {
    const chat = await this.#read(owner, conversationId);
    if (chat.isOnlyImported) {
      const hint = '这条会话只有导入的历史记录，收到新消息后再生成跟进建议';
      throw new DomainError('IMPORTED_HISTORY_ONLY', 422, hint);
    }
    return this.#analyze(chat, owner, forceRules);
  }

  /** Analyses the chat only if it has changed since the last time. */
  async getConversationIntelligence(
    owner: string,
    conversationId: string,
  ): Promise<ConversationIntelligence> {
    const { repository } = this.#needs;
    const chat = await this.#read(owner, conversationId);
    const { messages } = chat;
    const result = chat.isOnlyImported ? null : await this.#current(chat, owner);
    const conversation = (await repository.getConversation(owner, conversationId)) ?? chat.conversation;
    const { stageOverride, nextAction, dueAt, nextActionStatus } = conversation;
    return {
      analysis: result?.analysis ?? null,
      keyPointEvidence: result ? keyPointEvidence(result.analysis, messages) : [],
      workflow: { ...inferConversationStage(messages, stageOverride), nextAction, dueAt, nextActionStatus },
      followups: result?.followups ?? [],
      feedback: await repository.listConversationTraitFeedback(owner, conversationId),
    };
  }

  async #read(owner: string, conversationId: string): Promise<Chat> {
    const { repository, now } = this.#needs;
    const readAt = now();
    const conversation = await repository.getConversation(owner, conversationId);
    if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, 'Conversation not found');
    const { changedAt, hasImported } = await this.#needs.messages.readChatState(owner, conversationId);
    const messages = await this.#needs.messages.listAnalysedMessages(owner, conversationId);
    const isOnlyImported = messages.length === 0 && hasImported;
    const language = await this.#needs.customerLanguage(owner, conversationId);
    return { conversation, messages, language, isOnlyImported, changedAt, readAt };
  }

  /** A text that was revoked must not go on standing in a summary, so equal numbers of messages are not enough. */
  async #current(chat: Chat, owner: string): Promise<AnalysisResult> {
    const { repository } = this.#needs;
    const { id } = chat.conversation;
    const analysis = await repository.getConversationAnalysis(owner, id);
    const isCurrent =
      analysis?.engine === 'rules' &&
      analysis.promptVersion === RULES_VERSION &&
      analysis.sourceMessageCount === chat.messages.length &&
      !tellsOtherLanguage(analysis, chat.language) &&
      chat.changedAt < Date.parse(analysis.generatedAt);
    if (!isCurrent) return this.#analyze(chat, owner, true);
    return { analysis, followups: await repository.listConversationFollowups(owner, id) };
  }

  async #analyze(chat: Chat, owner: string, forceRules: boolean): Promise<AnalysisResult> {
    const { repository, publish } = this.#needs;
    const { conversation, messages, readAt } = chat;
    const { id: conversationId, accountId } = conversation;
    const { findings, ...origin } = await this.#find(chat, owner, forceRules);
    const feedback = await repository.listConversationTraitFeedback(owner, conversationId);
    const { traits, followups } = applyTraitFeedback(findings, feedback);
    const result = await repository.saveConversationAnalysis({
      id: `cia_${shortHash(`${conversationId}:${messages.map(({ id }) => id).join(',')}`)}`,
      conversationId,
      accountId,
      status: 'ready',
      ...conclusionsOf(messages, traits),
      traits,
      followups,
      sourceMessageCount: messages.length,
      ...origin,
      generatedAt: new Date(readAt).toISOString(),
    });
    publish('conversation.analysis.completed', accountId, result);
    return result;
  }

  /** A model that fails costs nothing but its own findings. */
  async #find(
    { conversation, messages, language }: Chat,
    owner: string,
    forceRules: boolean,
  ): Promise<Origin & { findings: Findings }> {
    const { repository, workbench, automation, translation, now } = this.#needs;
    const byRules = (error: string | null = null) => ({
      findings: analyzeMessages(messages, language, now()),
      engine: 'rules' as const,
      model: null,
      promptVersion: RULES_VERSION,
      error,
    });
    if (forceRules || !translation) return byRules();
    const { intelligenceMode, intelligenceProviderId: providerId } =
      await automation.getAutomationSettings(owner);
    if (intelligenceMode !== 'ai' || !providerId) return byRules();
    try {
      const hideNames = await customerRedactor(repository, conversation, owner, 'whole');
      const { privacy } = await workbench.getSettings(owner);
      const { hideContacts } = redLinesOf(privacy, [], { said: '' });
      const { model, ...findings } = await analyzeMessagesWithAi(
        translation,
        { owner, providerId },
        messages,
        (text) => hideNames(hideContacts(text)),
        now(),
      );
      return { findings, engine: 'ai', model, promptVersion: AI_PROMPT_VERSION, error: null };
    } catch (error) {
      const reason = (error instanceof Error && error.message) || '未知错误';
      return byRules(`AI 深度分析失败，已使用规则结果：${reason}`);
    }
  }
}

function keyPointEvidence(
  { keyPoints, traits }: ConversationAnalysis,
  messages: readonly AnalysedMessage[],
): ConversationIntelligence['keyPointEvidence'] {
  const ids = new Set(messages.map(({ id }) => id));
  return keyPoints.map((text) => {
    const rule = intentRules.find(({ reason }) => reason === text);
    const trait = traits.find(({ key }) => key === rule?.key);
    const evidence = new Set(trait?.evidenceMessageIds.filter((id) => ids.has(id)));
    return { text, evidenceMessageIds: [...evidence] };
  });
}
