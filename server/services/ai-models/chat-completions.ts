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
  /** For models that `disablesThinking` names. */
  thinking?: { type: 'disabled' };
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
 * The only call to model services. Gives the answer's JSON, or null for a body that is none; `read` takes another way
 * from the response to the answer. Fails with the address policy's refusal, with a `ModelCallError`, or with a
 * `DomainError` of `read`.
 */
export async function callChatCompletion(
  { config, repository, encryption }: ModelCallNeeds,
  { baseUrl, apiKeyCipher, model }: ChatModel,
  owner: string,
  request: ChatRequest,
  options: { timeoutMs: number; signal?: AbortSignal; read?: (response: Response) => Promise<unknown> },
): Promise<unknown> {
  const { timeoutMs, signal, read = readAnswer } = options;
  const endpoint = await validateAiEndpoint(owner, baseUrl, config, repository);
  const timeout = AbortSignal.timeout(timeoutMs);
  try {
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        authorization: `Bearer ${encryption.decrypt(apiKeyCipher)}`,
      },
      body: JSON.stringify({ model, ...request }),
      redirect: 'error',
      signal: signal ? AbortSignal.any([timeout, signal]) : timeout,
    });
    return await read(response);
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

/** Models that would think aloud, and use up the answer's tokens for it. */
export function disablesThinking(model: string): boolean {
  return /deepseek|glm-(4\.)?[5-9]/i.test(model);
}
