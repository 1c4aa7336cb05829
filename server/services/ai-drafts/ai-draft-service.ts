import {
  AI_DRAFT_TIMEOUT_MS,
  type AiDraftSnapshot,
  type DraftPreference,
  type DraftResult,
} from '../../../shared/ai-drafts/draft.ts';
import type { GenerateDraft } from '../../../shared/ai-drafts/draft-schema.ts';
import { AI_MODEL_REQUIRED } from '../../../shared/ai-models/model-presets.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { KnowledgeCapture } from '../../../shared/knowledge/knowledge.ts';
import type { Product } from '../../../shared/products/product.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { AiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import type { DraftQuotation } from '../../db/ai-drafts/draft-quotations.ts';
import type { KnowledgeRepository } from '../../db/knowledge/knowledge-repository.ts';
import type { Repository } from '../../db/repository.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import type { ChatModel } from '../ai-models/chat-completions.ts';
import { customerRedactor } from '../ai-models/identity-redactor.ts';
import { readRedLines } from '../ai-models/red-lines.ts';
import { safeText } from '../ai-models/text-safety.ts';
import type { CustomerLanguage } from '../translation/customer-language.ts';
import { cleanDraftAnswer } from './cleaning.ts';
import { draftContext, draftEvidence, matchingProducts, type ProductFact } from './draft-context.ts';
import { askDraftModel, type DraftCalls, type DraftModelNeeds, type DraftQuestion } from './draft-model.ts';
import { DraftWatch } from './draft-watch.ts';
import { DRAFT_SYSTEM_PROMPT } from './prompts.ts';
import { finishDraftPair } from './quality-gate.ts';
import { reviewDraftPair } from './review.ts';
import { rollSummaries } from './summaries.ts';

interface AiDraftNeeds extends DraftModelNeeds {
  repository: Repository;
  drafts: AiDraftRepository;
  knowledge: KnowledgeRepository;
  workbench: Pick<WorkbenchRepository, 'getSettings' | 'listProducts'>;
  customerLanguage: CustomerLanguage;
  products: {
    listProducts(owner: string): Promise<Product[]>;
    productsVersion(owner: string): Promise<string>;
  };
  now: () => number;
}

const RECENT_MESSAGES = 6;
const REMEMBERED_CHATS = 200;

/** Writes two replies to a customer when the user asks for them. What comes in never starts one: each costs money. */
export class AiDraftService {
  readonly #needs: AiDraftNeeds;
  readonly #matched = new Map<string, { key: string; ids: string[] }>();
  readonly #stopping = new AbortController();

  constructor(needs: AiDraftNeeds) {
    this.#needs = needs;
  }

  /** The server ends: nobody will wait for what a model still writes. */
  stop(): void {
    this.#stopping.abort();
  }

  async verify(owner: string, conversationId: string): Promise<Conversation> {
    const conversation = await this.#needs.repository.getConversation(owner, conversationId);
    if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '会话不存在或无权查看');
    return conversation;
  }

  async snapshot(owner: string, conversationId: string): Promise<AiDraftSnapshot> {
    await this.verify(owner, conversationId);
    const { isBilingual, ...state } = await this.#needs.drafts.state(owner, conversationId);
    return {
      ...state,
      preference: await this.#preference(owner, conversationId, isBilingual),
      matchedProductIds: await this.#matchedIds(owner, conversationId),
    };
  }

  async #preference(owner: string, conversationId: string, bilingual: boolean): Promise<DraftPreference> {
    const language = await this.#needs.customerLanguage(owner, conversationId);
    return { language: language ?? 'en', bilingual };
  }

  async preference(
    owner: string,
    conversationId: string,
    preference: DraftPreference,
  ): Promise<AiDraftSnapshot> {
    await this.verify(owner, conversationId);
    const { drafts } = this.#needs;
    const { isBilingual } = await drafts.state(owner, conversationId);
    const { language } = await this.#preference(owner, conversationId, isBilingual);
    const { bilingual } = preference;
    // Who only wants Chinese beside it has chosen no language.
    const isChoice = preference.language !== language || bilingual === isBilingual;
    await drafts.preference(owner, conversationId, isChoice ? preference : { bilingual });
    return this.snapshot(owner, conversationId);
  }

  async cancel(owner: string, conversationId: string): Promise<AiDraftSnapshot> {
    await this.verify(owner, conversationId);
    await this.#needs.drafts.cancel(owner, conversationId);
    return this.snapshot(owner, conversationId);
  }

  /** Every run that begins here gets its final status here, unless somebody else has settled it. */
  async generate(
    owner: string,
    conversationId: string,
    { providerId, trigger }: GenerateDraft,
    caller: AbortSignal,
  ): Promise<AiDraftSnapshot> {
    const { drafts, knowledge, now } = this.#needs;
    const startedAt = now();
    const conversation = await this.verify(owner, conversationId);
    const model = await this.#model(owner, providerId);
    const runId = await drafts.claim(owner, conversationId, trigger);
    if (!runId) return this.snapshot(owner, conversationId);

    const isActive = () => drafts.active(owner, conversationId, runId);
    const watch = new DraftWatch(isActive, this.#stopping.signal, caller);
    const tokens = { prompt: 0, completion: 0 };
    const calls = { owner, model, signal: watch.signal, limitMs: AI_DRAFT_TIMEOUT_MS, tokens };
    try {
      const result = await this.#write(conversation, watch, calls);
      watch.signal.throwIfAborted();
      await drafts.complete(owner, conversationId, runId, { result, tokens, elapsedMs: now() - startedAt });
      const cited = result.refs.flatMap(({ type, id }) => (type === 'knowledge' && id ? [id] : []));
      // The draft is there: a count that fails must not report it as lost.
      await knowledge.recordReferences(owner, runId, cited).catch(() => {});
    } catch (error) {
      const { status, refusal } = watch.ending(error);
      await drafts.finish(owner, conversationId, runId, status, refusal.message);
      throw refusal;
    } finally {
      watch.stop();
    }
    return this.snapshot(owner, conversationId);
  }

  async #model(owner: string, chosen: string | undefined): Promise<ChatModel> {
    const { repository } = this.#needs;
    const id = chosen ?? (await repository.defaultAiProviderId(owner));
    const profile = id ? await repository.getAiProfile(owner, id) : null;
    if (profile?.kind !== 'openai' || !profile.baseUrl || !profile.apiKeyCipher) {
      throw new DomainError('AI_DRAFT_MODEL_MISSING', 409, AI_MODEL_REQUIRED);
    }
    return { model: profile.model, baseUrl: profile.baseUrl, apiKeyCipher: profile.apiKeyCipher };
  }

  async #write(conversation: Conversation, watch: DraftWatch, calls: DraftCalls): Promise<DraftResult> {
    const { drafts, knowledge } = this.#needs;
    const { owner, model } = calls;
    const { id: conversationId } = conversation;
    // One for all that is read and written here: what the model was told is what its answer is checked against.
    const redact = await customerRedactor(this.#needs.repository, conversation, owner, 'whole');
    const messages = await drafts.recent(owner, conversationId, RECENT_MESSAGES);
    const [oldest] = messages;
    if (!oldest) throw new DomainError('AI_DRAFT_EMPTY', 422, '会话还没有可读取的消息');
    const bodies = messages.map(({ body }) => body);
    const said = bodies.join(' ');
    const redLines = await readRedLines(this.#needs.workbench, owner, { said });
    const { hideContacts } = redLines;

    const ask = (question: DraftQuestion) => askDraftModel(this.#needs, calls, question);
    const summaries = await rollSummaries(
      { drafts, ask, redact: (text) => redact(hideContacts(text)), signal: watch.signal },
      owner,
      conversationId,
      oldest,
    );
    const { products, quotes } = await this.resources(owner, conversation, said);
    const { isBilingual } = await drafts.state(owner, conversationId);
    const preference = await this.#preference(owner, conversationId, isBilingual);
    const asked = messages.filter(({ direction }) => direction === 'inbound').map(({ body }) => body);
    const evidence = {
      ...draftEvidence(products, quotes, this.#needs.now(), redact),
      asked: asked.join('\n'),
    };
    const query = bodies.map((body) => safeText(body, redact)).join(' ');
    const entries = await knowledge.search(owner, query, 5);
    const read = messages.map((message) => ({ ...message, body: hideContacts(message.body) }));
    const context = draftContext({ preference, summaries, messages: read, evidence, entries }, redact);
    const prohibited = redLines.prohibited.map(redact);

    watch.phase = '模型调用';
    // GLM counts its thoughts too.
    const budgetTokens = /glm/i.test(model.model) ? 1200 : 600;
    const answer = await ask({
      system: DRAFT_SYSTEM_PROMPT,
      facts: { ...context, prohibited },
      budgetTokens,
    });

    watch.phase = '后处理';
    const { language } = preference;
    const references = context.availableRefs;
    const cleaned = cleanDraftAnswer(answer, { language, redact, references });
    for (const draft of cleaned.drafts) {
      // An empty one is replaced like any other that can't be used.
      if (redLines.crossedBy(draft.text)) draft.text = '';
    }
    return finishDraftPair(reviewDraftPair(cleaned, preference, evidence), preference, evidence);
  }

  /** What is known about the products that the text names, and the contact's newest quotations. */
  async resources(
    owner: string,
    { id, contactId }: Conversation,
    text?: string,
  ): Promise<{ products: ProductFact[]; quotes: DraftQuotation[] }> {
    return {
      products: await this.#matchingProducts(owner, text ?? (await this.#recentText(owner, id))),
      quotes: await this.#needs.drafts.quotations(owner, contactId),
    };
  }

  /** An open panel asks every two seconds: the products are only read again when they or the messages have changed. */
  async #matchedIds(owner: string, conversationId: string): Promise<string[]> {
    const said = await this.#recentText(owner, conversationId);
    const key = JSON.stringify([owner, await this.#needs.products.productsVersion(owner), said]);
    const known = this.#matched.get(conversationId);
    if (known?.key === key) return known.ids;
    const ids = (await this.#matchingProducts(owner, said)).map(({ id }) => id);
    if (this.#matched.size >= REMEMBERED_CHATS) this.#matched.clear();
    this.#matched.set(conversationId, { key, ids });
    return ids;
  }

  async #matchingProducts(owner: string, said: string): Promise<ProductFact[]> {
    return said.trim() ? matchingProducts(await this.#needs.products.listProducts(owner), said) : [];
  }

  async #recentText(owner: string, conversationId: string): Promise<string> {
    const messages = await this.#needs.drafts.recent(owner, conversationId, RECENT_MESSAGES);
    return messages.map(({ body }) => body).join(' ');
  }

  /** The user has put text of the draft into the composer. What is worth it becomes knowledge under the given id. */
  async inserted(
    owner: string,
    conversationId: string,
    runId: string,
    adopted?: { text: string; captureId: string },
  ): Promise<KnowledgeCapture | null> {
    const { drafts, knowledge } = this.#needs;
    const conversation = await this.verify(owner, conversationId);
    await drafts.validRun(owner, conversationId, runId, { isInserted: false });
    let capture: KnowledgeCapture | null = null;
    if (adopted) {
      const { runId: shown, result } = await drafts.state(owner, conversationId);
      if (shown !== runId || !result || !isPartOf(adopted.text, result)) {
        throw new DomainError('AI_DRAFT_CONTENT_CHANGED', 409, '这份草稿已更新，请重新打开后插入');
      }
      const { products, quotes } = await this.resources(owner, conversation);
      capture = await knowledge.capture(owner, adopted.captureId, adopted.text, {
        customer: conversation.contactName,
        conversationId,
        runId,
        products: products.map(({ id, model }) => ({ id, model })),
        quoteNumbers: quotes.map(({ number }) => number),
      });
    }
    await drafts.inserted(owner, conversationId, runId);
    return capture;
  }
}

function isPartOf(text: string, { drafts, missing }: DraftResult): boolean {
  const offered = [...drafts.map((draft) => draft.text), missing.join(' ')];
  return offered.some((whole) => bareText(whole).includes(bareText(text)));
}

/** Labels and white space are the page's layout, not the draft's words. */
function bareText(text: string): string {
  return text.replace(/^(?:EN|ZH|中文|英文)\s*[:：]/gim, '').replace(/\s+/g, '');
}
