import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Account, Conversation } from '../../../shared/types.ts';
import { newDataRoot, runtimeRecord, startProgram, until } from '../../../test/builders/api-process.ts';
import { sessionToken } from '../../../test/builders/session-token.ts';
import { WhatsAppServer } from '../../../test/stand-ins/whatsapp/whatsapp-server.ts';

const secret = 'a secret that the CRM signs with';

type Ask = <Answer = { id: string }>(method: string, path: string, body?: object) => Promise<Answer>;

async function statusOf(ask: Ask): Promise<string | undefined> {
  const [account] = await ask<Account[]>('GET', '/accounts');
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
  await until(program, () => runtimeRecord(root));
  const authorization = `Bearer ${sessionToken(secret, 'u_anna')}`;
  const ask: Ask = async (method, path, body) => {
    const response = await fetch(`http://127.0.0.1:${runtimeRecord(root)?.apiPort}/api/v1${path}`, {
      method,
      headers: { authorization, 'content-type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
    });
    return JSON.parse(await response.text());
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

test('a linked number comes back with the server, and then sends what has waited', async () => {
  const { whatsApp, program, ended, ask, id: accountId, restart } = await startServer();
  whatsApp.addPhone('5511987654321', '111222333444');
  const pairing = { phone: '+8613800138000' };
  const { code } = await ask<{ code: string }>('POST', `/accounts/${accountId}/pairing-code`, pairing);
  await whatsApp.device.typePairingCode(code);
  await until(program, async () => (await statusOf(ask)) === 'connected' || undefined);

  const contact = { accountId, displayName: 'Ana', phone: '+5511987654321' };
  const { conversation } = await ask<{ conversation: Conversation }>('POST', '/contacts', contact);
  const send = (body: string) =>
    ask('POST', `/conversations/${conversation.id}/messages`, { accountId, clientMessageId: body, body });
  await send('Good morning');
  const second = send('Our price list').catch(() => {});
  const queue = () => ask<{ queued: number }>('GET', '/workbench/operations');
  await until(program, async () => (await queue()).queued > 0 || undefined);
  program.kill('SIGTERM');
  expect((await ended).code).toBe(0);
  await second;
  const wordsOf = () => whatsApp.received.map(({ message }) => message.extendedTextMessage?.text);
  expect(wordsOf()).toEqual(['Good morning']);

  const next = await restart();
  await until(next.program, () => whatsApp.received[1]);
  expect(wordsOf()).toEqual(['Good morning', 'Our price list']);
  next.program.kill('SIGTERM');
  expect((await next.ended).code).toBe(0);
});
