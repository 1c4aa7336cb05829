import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Account } from '../../../shared/types.ts';
import { newDataRoot, runtimeRecord, startProgram, until } from '../../../test/builders/api-process.ts';
import { sessionToken } from '../../../test/builders/session-token.ts';
import { WhatsAppServer } from '../../../test/stand-ins/whatsapp/whatsapp-server.ts';

const secret = 'a secret that the CRM signs with';

type Ask = (method: string, path: string, body?: object) => Promise<Account & { code: string }>;

async function statusOf(ask: Ask): Promise<string | undefined> {
  const [account] = (await ask('GET', '/accounts')) as unknown as Account[];
  return account?.status;
}

/** The whole server as a process, on its way to the WhatsApp of this test, with an account that is not linked yet. */
async function startServer() {
  const whatsApp = new WhatsAppServer();
  const proxyUrl = await whatsApp.listen();
  onTestFinished(() => whatsApp.close());
  const root = newDataRoot();
  const trusted = join(import.meta.dirname, '../../../test/stand-ins/whatsapp/trusted.ts');
  const start = () =>
    startProgram('server/main.ts', root, {
      CRM_JWT_SECRET: secret,
      WA_WEB_PROXY_URL: proxyUrl,
      TEST_WHATSAPP_KEY: whatsApp.rootKey,
      NODE_OPTIONS: `--import=${trusted}`,
    });
  const { program, ended } = await start();
  const { apiPort } = await until(program, () => runtimeRecord(root));
  const authorization = `Bearer ${sessionToken(secret, 'u_anna')}`;
  const ask: Ask = async (method, path, body) => {
    const response = await fetch(`http://127.0.0.1:${apiPort}/api/v1${path}`, {
      method,
      headers: { authorization, 'content-type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
    });
    return response.json() as ReturnType<Ask>;
  };
  const account = { name: 'Sales', provider: 'whatsapp_web', riskAccepted: true };
  const { id } = await ask('POST', '/accounts', account);
  return { whatsApp, program, ended, ask, id, restart: start };
}

test('a stop ends an account that connects in good order', async () => {
  const { whatsApp, program, ended, ask, id } = await startServer();
  whatsApp.state = 'silent';
  const answer = ask('POST', `/accounts/${id}/connect`).catch(() => {});
  await until(program, async () => (await statusOf(ask)) === 'connecting' || undefined);
  program.kill('SIGTERM');
  expect((await ended).code).toBe(0);
  await answer;
});

test('a number that is linked comes back with the server, and a stop ends it in good order', async () => {
  const { whatsApp, program, ended, ask, id, restart } = await startServer();
  const { code } = await ask('POST', `/accounts/${id}/pairing-code`, { phone: '+8613800138000' });
  await whatsApp.device.typePairingCode(code);
  await until(program, async () => (await statusOf(ask)) === 'connected' || undefined);
  program.kill('SIGTERM');
  expect((await ended).code).toBe(0);

  const { connections } = whatsApp;
  const second = await restart();
  await until(second.program, () => whatsApp.connections > connections || undefined);
  second.program.kill('SIGTERM');
  expect((await second.ended).code).toBe(0);
});
