import { DomainError } from '../../../shared/domain-error.ts';
import type { AiProfileSecret } from '../../db/ai-models/ai-profiles.ts';
import type { Repository } from '../../db/repository.ts';
import { readJson } from '../../network/read-body.ts';
import { validateAiEndpoint } from '../../security/ai-endpoint.ts';
import type { EncryptionService } from '../../security/encryption.ts';

/** Far more than any answer holds. */
const ANSWER_LIMIT_BYTES = 10 * 1024 * 1024;

export interface ModelCallNeeds {
  config: { allowPrivateAiEndpoints: boolean };
  repository: Pick<Repository, 'getPrivateAiEndpointsAllowed'>;
  encryption: Pick<EncryptionService, 'decrypt'>;
}

/** What a call takes from a profile. Callers refuse one without address or key in their own words. */
export interface ChatModel extends Pick<AiProfileSecret, 'model'> {
  baseUrl: string;
  apiKeyCipher: string;
}

interface ChatRequest {
  messages: { role: 'system' | 'user'; content: string }[];
  temperature?: number;
  max_tokens?: number;
  response_format?: { type: 'json_object' };
}

interface CallOptions {
  timeoutMs: number;
  signal?: AbortSignal;
  read?: (response: Response) => Promise<unknown>;
  /** Told when the service would not do without thinking, and was asked once more. */
  onThinking?: () => void;
}

/** Why a model service gave no answer. The other side's own words stay out: they may repeat prompt, address and key. */
export class ModelCallError extends Error {
  override readonly name = 'ModelCallError';
  readonly reason: 'timeout' | 'aborted' | 'network' | 'http';
  readonly status: number | undefined;

  constructor(reason: ModelCallError['reason'], status?: number) {
    const detail = status === undefined ? '' : ` (${status})`;
    super(reason === 'timeout' ? 'AI request timed out' : `AI request failed${detail}`);
    this.reason = reason;
    this.status = status;
  }
}

/**
 * The only call to model services. None of our questions is worth thinking aloud for: it takes seconds, costs ten times the
 * answer, and uses up the tokens that the answer is allowed. Gives the answer's JSON, or null for a body that is none; `read`
 * takes another way from the response to the answer. Fails with the address policy's refusal, with a `ModelCallError`, or
 * with a `DomainError` of `read`.
 */
export async function callChatCompletion(
  { config, repository, encryption }: ModelCallNeeds,
  { baseUrl, apiKeyCipher, model }: ChatModel,
  owner: string,
  request: ChatRequest,
  { timeoutMs, signal, read = readAnswer, onThinking }: CallOptions,
): Promise<unknown> {
  const endpoint = await validateAiEndpoint(owner, baseUrl, config, repository);
  const timeout = AbortSignal.timeout(timeoutMs);
  const ask = (wish: object) =>
    fetch(endpoint, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        authorization: `Bearer ${encryption.decrypt(apiKeyCipher)}`,
      },
      body: JSON.stringify({ model, ...request, ...wish }),
      redirect: 'error',
      signal: signal ? AbortSignal.any([timeout, signal]) : timeout,
    });
  try {
    if (!thinksAloud(model)) return await read(await ask({}));
    const response = await ask(withoutThinking(baseUrl, model));
    if (response.status !== 400 && response.status !== 422) return await read(response);
    // Some services refuse what they don't know, and some models can't do without.
    await response.body?.cancel();
    onThinking?.();
    return await read(await ask({}));
  } catch (error) {
    if (error instanceof DomainError || error instanceof ModelCallError) throw error;
    if (signal?.aborted) throw new ModelCallError('aborted');
    throw new ModelCallError(timeout.aborted ? 'timeout' : 'network');
  }
}

async function readAnswer(response: Response): Promise<unknown> {
  if (!response.ok) {
    await response.body?.cancel();
    throw new ModelCallError('http', response.status);
  }
  return readJson(response, ANSWER_LIMIT_BYTES, new ModelCallError('network'));
}

/** The value under these keys of a parsed JSON text, undefined where there is none. */
export function valueAt(json: unknown, ...keys: string[]): unknown {
  return keys.reduce((value, key) => (value === undefined ? value : Object(value)[key]), json);
}

/** Whether the model thinks first unless it is told not to, in the words that these services share. */
export function thinksAloud(model: string): boolean {
  return /deepseek|glm-(4\.)?[5-9]|doubao-seed|qwen3/i.test(model);
}

/** Services that host the models of many makers, and the maker of Qwen, have a word of their own, and pass over the other. */
function withoutThinking(baseUrl: string, model: string): object {
  const isOther = /siliconflow|modelscope|aliyuncs/i.test(baseUrl) || /qwen3/i.test(model);
  return isOther ? { enable_thinking: false } : { thinking: { type: 'disabled' } };
}
