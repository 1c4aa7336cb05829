import { modelRefusalText, UNKNOWN_MODEL } from '../../../shared/ai-models/model-refusal.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { RefusalCode } from '../../../shared/refusal-code.ts';
import { readJson } from '../../network/read-body.ts';
import { valueAt } from './chat-completions.ts';
import { modelJson } from './model-json.ts';

const BODY_LIMIT_BYTES = 100_000;

/** What a failure means, by status and by the codes of the services. The first that fits counts. */
const failures: [code: RefusalCode, statuses: [number, ...number[]], providerCodes: string[]][] = [
  [
    'RECEPTION_AUTH',
    [401, 403],
    ['1000', '1001', '1002', '1003', '1004', 'invalid_api_key', 'authentication_error'],
  ],
  [
    'RECEPTION_QUOTA',
    [402],
    ['1112', '1113', 'insufficient_quota', 'insufficient_balance', 'balance_not_enough'],
  ],
  ['RECEPTION_RATE_LIMIT', [429], ['1302', '1303', '1305', 'rate_limit_exceeded']],
];

/** For `callChatCompletion`: reads the body of a refusal too, to tell the user what is wrong. */
export async function readStrictly(response: Response): Promise<unknown> {
  const body = await receptionModelBody(response);
  if (!response.ok) throw receptionModelError(response.status, body);
  return body;
}

export function receptionModelBody(response: Response): Promise<unknown> {
  const refusal = new DomainError('RECEPTION_FORMAT', 502, '模型响应过大，已停止解析');
  return readJson(response, BODY_LIMIT_BYTES, refusal);
}

export function receptionModelError(status: number, body: unknown): DomainError {
  const providerCode = String(valueAt(body, 'error', 'code') ?? valueAt(body, 'error', 'type') ?? '');
  const known = failures.find(
    ([, statuses, providerCodes]) => statuses.includes(status) || providerCodes.includes(providerCode),
  );
  if (known) return new DomainError(known[0], 502, modelRefusalText(known[1][0]));
  if (status >= 500) return new DomainError('RECEPTION_UPSTREAM', 502, modelRefusalText(status));
  const message = isUnknownModel(body) ? UNKNOWN_MODEL : modelRefusalText(status);
  return new DomainError('RECEPTION_MODEL_REJECTED', 502, message);
}

/** Each service has a code of its own for it, or none. Their words are only looked at, and go no further. */
function isUnknownModel(body: unknown): boolean {
  const { code, message } = Object(valueAt(body, 'error') ?? body);
  return /model.{0,200}not (exist|found)|supported api model|invalid_model|模型.{0,100}(不存在|下线)/is.test(
    `${code} ${message}`,
  );
}

/** The JSON of the one, complete reply in an answer. Never a part of one: a customer would read it. */
export function parseReceptionCompletion(body: unknown): unknown {
  // Some services say what is wrong in an answer that passes for a good one.
  if (valueAt(body, 'error')) throw receptionModelError(200, body);
  const choices = valueAt(body, 'choices');
  if (!Array.isArray(choices) || choices.length !== 1) {
    throw new DomainError('RECEPTION_FORMAT', 502, '模型响应结构不兼容，未获得唯一回复');
  }
  const finishReason = valueAt(choices[0], 'finish_reason') ?? 'stop';
  if (finishReason === 'length') {
    throw new DomainError('RECEPTION_TRUNCATED', 502, '模型回复被截断，未发送原始内容');
  }
  const message = valueAt(choices[0], 'message');
  // Some services name an empty list of calls in every answer.
  const toolCalls = valueAt(message, 'tool_calls') ?? [];
  const callsTools = !Array.isArray(toolCalls) || toolCalls.length > 0;
  if (!message || valueAt(message, 'refusal') || callsTools || finishReason !== 'stop') {
    throw new DomainError('RECEPTION_FORMAT', 502, '模型未返回可用的接待回复');
  }
  const content = valueAt(message, 'content');
  return modelJson(Array.isArray(content) ? joinedParts(content) : content);
}

function joinedParts(parts: unknown[]): string | undefined {
  const texts = parts.map((part) => (valueAt(part, 'type') === 'text' ? valueAt(part, 'text') : undefined));
  return texts.every((text) => typeof text === 'string') ? texts.join('') : undefined;
}
