import { expect, test } from 'vitest';
import { UNKNOWN_MODEL } from '../../../shared/ai-models/model-refusal.ts';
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
  ['{"a":null,"b":[{"c":null},null,1]}', { answer: { b: [{}, 1] } }],
  ['<think>\n{"a":2}?\n</think>\n{"a":1}', { answer: { a: 1 } }],
  ['So it is 2.</think>{"a":1}', { answer: { a: 1 } }],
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

test.each([
  { error: { message: 'The supported API model names are a-pro or a-flash, but you passed a-chat.' } },
  {
    error: { code: 'InvalidEndpointOrModel.NotFound', message: 'The model or endpoint x-1.5 does not exist' },
  },
  { error: { code: '1211', message: '模型不存在，请检查模型代码。' } },
  { code: 20012, message: 'Model does not exist. Please check it carefully.', data: null },
])('a model that the service does not have is told from other refusals: %j', (body) => {
  expect(receptionModelError(400, body).message).toBe(UNKNOWN_MODEL);
  const other = { code: 20015, message: 'Value error, current model does not support parameter' };
  expect(receptionModelError(400, other).message).not.toBe(UNKNOWN_MODEL);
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
    [{ choices, error: null }, { answer: { a: 1 } }],
    [{ error: { code: '1113' } }, 'RECEPTION_QUOTA'],
    [null, 'RECEPTION_FORMAT'],
  ] as const) {
    expect(refusal(() => parseReceptionCompletion(body))).toEqual(result);
  }

  const body = (bytes: number) => receptionModelBody(new Response('1'.padEnd(bytes)));
  expect(await body(100_000)).toBe(1);
  await expect(body(100_001)).rejects.toThrow('模型响应过大，已停止解析');
});
