import { expect, test } from 'vitest';
import { disablesThinking } from './chat-completions.ts';
import { extractJsonObject, modelJson } from './model-json.ts';
import { parseReceptionCompletion, receptionModelBody, receptionModelError } from './strict-completion.ts';

const refusal = (task: () => unknown) => {
  try {
    return { answer: task() };
  } catch (error) {
    return Object(error).code;
  }
};

test.each([
  ['{"a":1}', { answer: { a: 1 } }],
  ['\uFEFF ```JSON\n{"a":"```"}\n``` ', { answer: { a: '```' } }],
  ['```\n[1]```', { answer: [1] }],
  ['Here you are: {"a":1}', 'AI_RESPONSE_JSON'],
  ['{"a":"cu', 'AI_RESPONSE_JSON'],
  [`"${'a'.repeat(59_998)}"`, { answer: 'a'.repeat(59_998) }],
  [`"${'a'.repeat(59_999)}"`, 'AI_RESPONSE_EMPTY'],
  [undefined, 'AI_RESPONSE_EMPTY'],
])('a strict reading of %.40j', (content, result) => {
  expect(refusal(() => modelJson(content))).toEqual(result);
});

test.each([
  ['Sure! {"a":"} \\" {","b":{"c":1}} Anything else? {}', '{"a":"} \\" {","b":{"c":1}}'],
  ['```json\n{"a":1}\n```', '{"a":1}'],
  ['no object', 'no object'],
  ['So: {"a":{"b":"cu', '{"a":{"b":"cu'],
  [null, ''],
])('the object in %j', (output, object) => {
  expect(extractJsonObject(output)).toBe(object);
});

test.each([
  [401, null, 'RECEPTION_AUTH'],
  [400, { error: { code: 1001 } }, 'RECEPTION_AUTH'],
  [402, null, 'RECEPTION_QUOTA'],
  [200, { error: { code: 'insufficient_quota' } }, 'RECEPTION_QUOTA'],
  [429, { error: { code: '1113' } }, 'RECEPTION_QUOTA'],
  [503, { error: { type: 'rate_limit_exceeded' } }, 'RECEPTION_RATE_LIMIT'],
  [503, { error: 'overloaded' }, 'RECEPTION_UPSTREAM'],
  [422, 'no object', 'RECEPTION_MODEL_REJECTED'],
])('a refusal with %i and %j', (status, body, code) => {
  expect(receptionModelError(status, body)).toMatchObject({ code, httpStatus: 502 });
});

test('only a single, whole reply is taken from an answer', async () => {
  const parts = [
    { type: 'text', text: '{"a"' },
    { type: 'text', text: ':1}' },
  ];
  const answer = (message: object | null, finish_reason?: string | null) => ({
    choices: [{ message, finish_reason }],
  });
  const [reply, { choices }] = [{ content: '{"a":1}' }, answer({ content: '{"a":1}' })];
  for (const [body, result] of [
    [answer(reply, 'stop'), { answer: { a: 1 } }],
    [answer({ ...reply, tool_calls: [], refusal: null }, null), { answer: { a: 1 } }],
    [answer({ content: parts }), { answer: { a: 1 } }],
    [answer({ content: [...parts, { type: 'image_url' }] }), 'AI_RESPONSE_EMPTY'],
    [answer(reply, 'length'), 'RECEPTION_TRUNCATED'],
    [answer(reply, 'content_filter'), 'RECEPTION_FORMAT'],
    [answer({ ...reply, refusal: 'No' }), 'RECEPTION_FORMAT'],
    [answer({ ...reply, tool_calls: [{}] }), 'RECEPTION_FORMAT'],
    [answer(null), 'RECEPTION_FORMAT'],
    [{ choices: [...choices, ...choices] }, 'RECEPTION_FORMAT'],
    [null, 'RECEPTION_FORMAT'],
  ] as const) {
    expect(refusal(() => parseReceptionCompletion(body))).toEqual(result);
  }

  const body = (bytes: number) => receptionModelBody(new Response('1'.padEnd(bytes)));
  expect(await body(100_000)).toBe(1);
  await expect(body(100_001)).rejects.toThrow('模型响应过大，已停止解析');
});

test('models that think aloud are told not to', () => {
  const models = ['GLM-4.5-Air', 'glm-5', 'deepseek-chat', 'glm-4-flash', 'glm-45', 'glm-4.1v', 'qwen3'];
  expect(models.filter(disablesThinking)).toEqual(['GLM-4.5-Air', 'glm-5', 'deepseek-chat']);
});
