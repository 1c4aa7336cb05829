import { randomBytes } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { EncryptionService } from '../../security/encryption.ts';
import { callChatCompletion } from './chat-completions.ts';

test('a call that is called off ends at the model service too, also in the middle of the answer', async () => {
  const models = await startModelServer();
  onTestFinished(() => models.close());
  const encryption = new EncryptionService(randomBytes(32));
  const needs = {
    config: { allowPrivateAiEndpoints: true },
    repository: { getPrivateAiEndpointsAllowed: async () => false },
    encryption,
  };
  const model = { baseUrl: models.url, apiKeyCipher: encryption.encrypt('key'), model: 'm-1' };
  const request = { messages: [{ role: 'user' as const, content: 'Hello' }] };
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
