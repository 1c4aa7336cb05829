import { createHash, randomUUID } from 'node:crypto';
import type { ModelCredentials, ModelTestResult } from '../../../shared/ai-models/model-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { openSecret } from '../../security/encryption.ts';
import {
  type ChatModel,
  callChatCompletion,
  ModelCallError,
  type ModelCallNeeds,
  valueAt,
} from './chat-completions.ts';
import { readStrictly } from './strict-completion.ts';

const RECEIPT_LIFE_MS = 300_000;

/** Asks the model for a word. Never fails: what went wrong is the result, in words for the user. */
export async function probeProvider(
  needs: ModelCallNeeds,
  model: ChatModel,
  owner: string,
): Promise<ModelTestResult> {
  const request = { messages: [{ role: 'user' as const, content: 'Reply with OK.' }], max_tokens: 16 };
  const options = { timeoutMs: 20_000, read: readStrictly };
  try {
    // The call itself wouldn't say what helps when the key can't be read.
    openSecret(needs.encryption, model.apiKeyCipher);
    const choices = valueAt(await callChatCompletion(needs, model, owner, request, options), 'choices');
    if (Array.isArray(choices) && choices.some(hasAnswered)) return { ok: true };
    return { ok: false, error: '服务返回格式不兼容，未收到有效聊天内容' };
  } catch (error) {
    return { ok: false, error: failureText(error) };
  }
}

/** A model that thinks first has used up the few tokens before its first word, and works all the same. */
function hasAnswered(choice: unknown): boolean {
  const content = valueAt(choice, 'message', 'content');
  const hasText = typeof content === 'string' && content.trim() !== '';
  return hasText || valueAt(choice, 'finish_reason') === 'length';
}

function failureText(error: unknown): string {
  if (error instanceof DomainError) return error.message;
  const isTimeout = error instanceof ModelCallError && error.reason === 'timeout';
  return isTimeout ? '连接超时（20 秒），请重试' : '无法连接模型服务，请检查地址、网络与代理设置';
}

/** Proofs that an owner's credentials have just passed a test. Each is good for one setup. */
export class ProviderTestReceipts {
  readonly #now: () => number;
  readonly #receipts = new Map<string, { owner: string; fingerprint: string; expiresAt: number }>();

  constructor(now: () => number) {
    this.#now = now;
  }

  issue(owner: string, credentials: ModelCredentials): string {
    const now = this.#now();
    for (const [id, { expiresAt }] of this.#receipts) {
      if (expiresAt < now) this.#receipts.delete(id);
    }
    const id = randomUUID();
    const fingerprint = fingerprintOf(credentials);
    this.#receipts.set(id, { owner, fingerprint, expiresAt: now + RECEIPT_LIFE_MS });
    return id;
  }

  /** Whether the receipt is good for these credentials, and then no more. */
  redeem(owner: string, id: string, credentials: ModelCredentials): boolean {
    const receipt = this.#receipts.get(id);
    const isGood =
      receipt !== undefined &&
      receipt.owner === owner &&
      receipt.expiresAt >= this.#now() &&
      receipt.fingerprint === fingerprintOf(credentials);
    if (isGood) this.#receipts.delete(id);
    return isGood;
  }
}

function fingerprintOf({ baseUrl, apiKey, model }: ModelCredentials): string {
  return createHash('sha256').update(JSON.stringify({ baseUrl, apiKey, model })).digest('hex');
}
