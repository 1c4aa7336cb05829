import { DomainError } from '../../../shared/domain-error.ts';

const CONTENT_LIMIT = 60_000;

/** The JSON that a model was asked for. Thoughts before it and a fence around it are taken off; nothing is repaired. */
export function modelJson(content: unknown, limit = CONTENT_LIMIT): unknown {
  if (typeof content !== 'string' || content.length > limit) {
    throw new DomainError('AI_RESPONSE_EMPTY', 502, '模型没有返回可用内容，请检查模型配置后重试');
  }
  try {
    return parseAnswer(withoutFence(content));
  } catch {
    throw new DomainError('AI_RESPONSE_JSON', 502, '模型返回的内容不是完整 JSON，请重试或更换模型');
  }
}

/** Models write null where they have nothing to say: that counts as left out. */
export function parseAnswer(json: string): unknown {
  return JSON.parse(json, (_, value) =>
    Array.isArray(value) ? value.filter(() => true) : (value ?? undefined),
  );
}

/** Some models think aloud first, and some services leave out where that begins. A byte-order mark goes, too. */
export function withoutThoughts(answer: string): string {
  return answer.replace(/^.*?<\/think>|^\s*<think>.*/s, '').trim();
}

/** The first JSON object in a text that may say more around it. Without a whole one, what there is of it. */
export function extractJsonObject(output: unknown): string {
  const text = withoutFence(String(output ?? ''));
  const start = text.indexOf('{');
  if (start < 0) return text;
  let depth = 0;
  // A string counts as one piece, so that a brace in a sentence ends nothing.
  for (const { 0: piece, index } of text.slice(start).matchAll(/"[^"\\]*(?:\\.[^"\\]*)*"?|[{}]/gs)) {
    if (piece === '{') depth++;
    if (piece === '}' && --depth === 0) return text.slice(start, start + index + 1);
  }
  return text.slice(start);
}

function withoutFence(text: string): string {
  const trimmed = withoutThoughts(text);
  const [, body = trimmed] = /^```(?:json)?(.*)```$/is.exec(trimmed) ?? [];
  return body.trim();
}
