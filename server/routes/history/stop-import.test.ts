import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newDataRoot, runtimeRecord, startProgram, until } from '../../../test/builders/api-process.ts';
import { sessionToken } from '../../../test/builders/session-token.ts';

test('a stop ends the import of a chat in good order', async () => {
  const root = newDataRoot();
  const secret = 'a secret that the CRM signs with';
  const { program, ended } = await startProgram('server/main.ts', root, { CRM_JWT_SECRET: secret });
  const { apiPort } = await until(program, () => runtimeRecord(root));
  const authorization = `Bearer ${sessionToken(secret, 'u_anna')}`;
  const ask = async (method: string, path: string, body?: object | string) => {
    const type = typeof body === 'string' ? 'application/octet-stream' : 'application/json';
    const response = await fetch(`http://127.0.0.1:${apiPort}/api/v1${path}`, {
      method,
      headers: { authorization, 'content-type': type, 'x-file-name': 'chat.txt' },
      ...(body && { body: typeof body === 'string' ? body : JSON.stringify(body) }),
    });
    return JSON.parse(await response.text());
  };
  const account = { name: 'Sales', provider: 'whatsapp_web', riskAccepted: true };
  const { id: accountId } = await ask('POST', '/accounts', {
    ...account,
    purposeLabel: '',
    leadTypes: [],
    region: '',
  });
  const chat = Array.from({ length: 50_000 }, (_, index) => `[15/10/2026, 08:55] Ana: Line ${index}\n`).join(
    '',
  );
  const imports = '/imports/whatsapp-text';
  const { previewId } = await ask('POST', `${imports}/file?accountId=${accountId}`, chat);
  await ask('POST', `${imports}/identity`, { previewId, selfName: null });
  await ask('POST', `${imports}/mapping`, { previewId, targetConversationId: null });
  const answer = ask('POST', imports, { accountId, previewId });
  await until(program, async () => (await ask('GET', `${imports}/batches`)).length > 0 || undefined);

  program.kill('SIGTERM');
  expect(await answer).toMatchObject({ status: 'cancelled' });
  expect((await ended).code).toBe(0);
  const records = JSON.parse(readFileSync(join(root, '.data/config/history-import-batches.json'), 'utf8'));
  expect(records[previewId].result).toMatchObject({ status: 'cancelled', parsed: 50_000 });
});
