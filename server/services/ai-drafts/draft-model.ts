import { z } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  type ChatModel,
  callChatCompletion,
  ModelCallError,
  type ModelCallNeeds,
  thinksAloud,
  valueAt,
} from '../ai-models/chat-completions.ts';
import { modelJson } from '../ai-models/model-json.ts';

export interface DraftModelNeeds extends ModelCallNeeds {
  /** Gets numbers only. */
  logUsage: (usage: Record<string, number>) => void;
}

export interface DraftQuestion {
  system: string;
  /** Goes out as JSON. */
  facts: object;
  budgetTokens: number;
}

/** What one generation asks its questions with, and what they have cost so far. */
export interface DraftCalls {
  owner: string;
  model: ChatModel;
  signal: AbortSignal;
  limitMs: number;
  tokens: { prompt: number; completion: number };
}

const CONTENT_LIMIT = 20_000;
const tokenCount = z.number().nonnegative().transform(Math.round);

/** One question, answered in JSON. */
export async function askDraftModel(
  needs: DraftModelNeeds,
  calls: DraftCalls,
  { system, facts, budgetTokens }: DraftQuestion,
): Promise<unknown> {
  calls.signal.throwIfAborted();
  const user = JSON.stringify(facts);
  const { owner, model, signal, limitMs } = calls;
  let thinkingDisabled = thinksAloud(model.model);
  const request = {
    temperature: 0.2,
    max_tokens: budgetTokens,
    response_format: { type: 'json_object' as const },
    messages: [
      { role: 'system' as const, content: system },
      { role: 'user' as const, content: user },
    ],
  };
  const answer = await callChatCompletion(needs, model, owner, request, {
    timeoutMs: limitMs,
    signal,
    onThinking: () => {
      thinkingDisabled = false;
    },
  }).catch((error: unknown) => {
    throw error instanceof ModelCallError ? refusalOf(error) : error;
  });
  const choice = valueAt(answer, 'choices', '0') ?? undefined;
  const content = valueAt(choice, 'message', 'content');
  const usage = valueAt(answer, 'usage') ?? undefined;
  const count = (name: string, text: unknown) => {
    const length = typeof text === 'string' ? text.length : 0;
    return tokenCount.catch(Math.ceil(length / 2)).parse(valueAt(usage, name));
  };
  const promptTokens = count('prompt_tokens', system + user);
  const completionTokens = count('completion_tokens', content);
  calls.tokens.prompt += promptTokens;
  calls.tokens.completion += completionTokens;
  const details = valueAt(usage, 'completion_tokens_details') ?? undefined;
  const reasoning = tokenCount.safeParse(valueAt(details, 'reasoning_tokens'));
  needs.logUsage({
    promptTokens,
    completionTokens,
    totalTokens: promptTokens + completionTokens,
    estimated: usage === undefined ? 1 : 0,
    budgetTokens,
    thinkingDisabled: thinkingDisabled ? 1 : 0,
    ...(reasoning.success && { reasoningTokens: reasoning.data }),
  });
  if (typeof content !== 'string' || content.length > CONTENT_LIMIT) throw unusableAnswer();
  if (valueAt(choice, 'finish_reason') === 'length') {
    throw new DomainError('AI_DRAFT_RESPONSE', 502, '模型输出被截断，请重试或更换模型');
  }
  return modelJson(content);
}

function refusalOf({ status }: ModelCallError): DomainError {
  if (status === undefined) return unusableAnswer();
  if (status === 429) return new DomainError('AI_DRAFT_UPSTREAM', 429, '模型限流或额度不足，请稍后重试');
  const message = status === 401 || status === 403 ? '模型鉴权失败，请检查密钥' : '模型暂时不可用，请重试';
  return new DomainError('AI_DRAFT_UPSTREAM', 502, message);
}

function unusableAnswer(): DomainError {
  return new DomainError('AI_DRAFT_RESPONSE', 502, '模型响应无效或连接失败，请重试');
}
