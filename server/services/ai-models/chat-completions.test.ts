import { randomBytes } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { EncryptionService } from '../../security/encryption.ts';
import { callChatCompletion, valueAt } from './chat-completions.ts';

/** A service that answers like the real ones, and what is needed to call it. */
async function modelService() {
  const models = await startModelServer();
  onTestFinished(() => models.close());
  const encryption = new EncryptionService(randomBytes(32));
  const needs = {
    config: { allowPrivateAiEndpoints: true },
    repository: { getPrivateAiEndpointsAllowed: async () => false },
    encryption,
  };
  const model = { baseUrl: models.url, apiKeyCipher: encryption.encrypt('key'), model: 'm-1' };
  const messages = [{ role: 'user' as const, content: 'Hello' }];
  return { models, needs, model, messages };
}

test.each([
  ['deepseek-flash', [{ type: 'disabled' }]],
  ['GLM-4.5-Air', [{ type: 'disabled' }]],
  ['glm-5', [{ type: 'disabled' }]],
  ['doubao-seed-2-0-lite-260428', [{ type: 'disabled' }]],
  ['doubao-seed-1-6-thinking', [{ type: 'disabled' }, undefined]],
  ['glm-4-flash-250414', [undefined]],
  ['glm-45', [undefined]],
  ['qwen3', [undefined]],
])('%s is asked for a short answer without thinking, as far as it can', async (name, wishes) => {
  const { models, needs, model, messages } = await modelService();
  const request = { messages, max_tokens: 2000 };
  const answer = await callChatCompletion(needs, { ...model, model: name }, 'u_anna', request, {
    timeoutMs: 20_000,
  });
  expect(valueAt(answer, 'choices', '0', 'finish_reason')).toBe('stop');
  expect(models.calls().map(({ body }) => body.thinking)).toEqual(wishes);
});

test.each([
  ['', 'Qwen/Qwen3-8B'],
  ['/siliconflow/v1', 'zai-org/GLM-4.6'],
])('a service with a word of its own (%s, %s) is told in that one', async (path, name) => {
  const { models, needs, model, messages } = await modelService();
  const asked = { ...model, baseUrl: models.url + path, model: name };
  await callChatCompletion(needs, asked, 'u_anna', { messages }, { timeoutMs: 20_000 }).catch(() => {});
  expect(models.calls()[0]?.body).toMatchObject({ enable_thinking: false });
  expect(models.calls()[0]?.body).not.toHaveProperty('thinking');
});

test('a key that another one has sealed fails the call, and nothing reaches the service', async () => {
  const { models, needs, model, messages } = await modelService();
  const encryption = new EncryptionService(randomBytes(32));
  const call = callChatCompletion(
    { ...needs, encryption },
    model,
    'u_anna',
    { messages },
    { timeoutMs: 20_000 },
  );
  await expect(call).rejects.toMatchObject({ name: 'ModelCallError', reason: 'network' });
  expect(models.calls()).toEqual([]);
});

test('a call that is called off ends at the model service too, also in the middle of the answer', async () => {
  const { models, needs, model, messages } = await modelService();
  const request = { messages };
  for (const reply of [{ hang: true }, { stallAfter: 10 }]) {
    models.answer(reply);
    const controller = new AbortController();
    const options = { timeoutMs: 20_000, signal: controller.signal };
    const call = callChatCompletion(needs, model, 'u_anna', request, options);
    const failure = expect(call).rejects.toMatchObject({ reason: 'aborted', message: 'AI request failed' });
    const arrived = await models.nextCall({ key: 'key' });
    controller.abort(new Error('A newer message came'));
    await failure;
    await expect.poll(() => arrived.abandonedAt).toEqual(expect.any(Number));
  }
});
