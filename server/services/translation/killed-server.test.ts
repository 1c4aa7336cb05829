import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Message } from '../../../shared/types.ts';
import { newDataRoot, runtimeRecord, startProgram, until } from '../../../test/builders/api-process.ts';
import { sessionToken } from '../../../test/builders/session-token.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { openDatabase } from '../../db/open-database.ts';
import { Repository } from '../../db/repository.ts';
import { EncryptionService } from '../../security/encryption.ts';
import { TranslationService } from './translation-service.ts';

test('customers are read in Chinese, also what came in when the server was killed', async () => {
  const models = await startModelServer();
  onTestFinished(() => models.close());
  const root = newDataRoot();
  const { program, ended } = await startProgram('server/main.ts', root, {
    CRM_JWT_SECRET: 'secret',
    ALLOW_DEMO_PROVIDER: 'true',
    ALLOW_PRIVATE_AI_ENDPOINTS: 'true',
  });
  const { apiPort } = await until(program, () => runtimeRecord(root));
  async function ask<Answer = Record<'id' | 'conversationId' | 'receipt', string>>(
    method: string,
    path: string,
    body?: object,
  ): Promise<Answer> {
    const response = await fetch(`http://127.0.0.1:${apiPort}/api/v1${path}`, {
      method,
      headers: {
        authorization: `Bearer ${sessionToken('secret', 'u_anna')}`,
        'content-type': 'application/json',
      },
      ...(body && { body: JSON.stringify(body) }),
    });
    expect([path, response.ok]).toEqual([path, true]);
    return response.json() as Answer;
  }

  const credentials = { baseUrl: models.url, apiKey: 'key', model: 'm-1' };
  const { receipt } = await ask('POST', '/ai/providers/test', credentials);
  await ask('POST', '/ai/setup', { ...credentials, name: 'Ours', receipt });
  await ask('PUT', '/translation/preferences', { autoTranslate: true });
  const account = await ask('POST', '/accounts', { name: 'Demo', provider: 'demo' });
  await ask('POST', `/accounts/${account.id}/connect`);
  const customer = { accountId: account.id, displayName: 'Carmen', phone: '+34600000118' };
  const { conversationId } = await ask('POST', '/demo/inbound', { ...customer, body: 'Hola' });
  const translations = async () => {
    const messages = await ask<Message[]>('GET', `/conversations/${conversationId}/messages`);
    return messages[0]?.translations;
  };
  const translated = { translatedText: '[译] Hola', trigger: 'automatic' };
  await expect.poll(translations).toMatchObject([translated]);

  models.answer({ hang: true });
  const { id } = await ask('POST', '/demo/inbound', { ...customer, body: '¿Precio?' });
  await models.nextCall({ textIncludes: '¿Precio?' });
  program.kill('SIGKILL');
  await ended;

  const embeddedDbPath = join(root, '.data/whatsapp/pgdata');
  const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  onTestFinished(() => database.close());
  const repository = new Repository(database);
  const translation = new TranslationService({
    config: { allowPrivateAiEndpoints: true },
    repository,
    encryption: await EncryptionService.create({}, root),
    publish: () => {},
  });
  const message = await repository.messageOfAnyOwner(id);
  if (!message) throw new Error('The message is lost');
  expect(await translation.translate('u_anna', message, {})).toMatchObject({ status: 'pending' });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 91_000 });
  onTestFinished(() => void vi.useRealTimers());
  const late = await translation.translate('u_anna', message, {});
  expect(late).toMatchObject({ status: 'translated', translatedText: '[译] ¿Precio?' });
});
