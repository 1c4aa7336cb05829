import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Account, Conversation, Message } from '../../../shared/types.ts';
import { newDataRoot, runtimeRecord, startProgram, until } from '../../../test/builders/api-process.ts';
import { sessionToken } from '../../../test/builders/session-token.ts';
import { WhatsAppServer } from '../../../test/stand-ins/whatsapp/whatsapp-server.ts';

const secret = 'a secret that the CRM signs with';

type Ask = <Answer = { id: string }>(method: string, path: string, body?: object) => Promise<Answer>;

async function accountOf(ask: Ask): Promise<Account | undefined> {
  const [account] = await ask<Account[]>('GET', '/accounts');
  return account;
}

const statusOf = async (ask: Ask) => (await accountOf(ask))?.status;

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
  const { program, ended, output } = await start();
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
  return { whatsApp, program, ended, output, ask, id, restart: start };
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

test('a phone that was linked by QR code has all that came in a bad night, once', async () => {
  const { whatsApp, program, output, ask, id } = await startServer();
  const connect = () => ask('POST', `/accounts/${id}/connect`);
  const isOnline = async () => (await statusOf(ask)) === 'connected' || undefined;
  const codes = () => [...output().matchAll(/QR code: (\S+)\n/g)].map(([, code = '']) => code);
  await connect();
  const retired = await until(program, () => codes()[0]);
  whatsApp.scan(retired);
  whatsApp.scan(await until(program, () => codes().find((code) => code !== retired)));
  await until(program, isOnline);

  whatsApp.state = 'down';
  whatsApp.device.drop();
  const [ana, friend] = ['5511987654321@s.whatsapp.net', '5511900000001@s.whatsapp.net'];
  whatsApp.statusUpdate(friend, 'STATUS');
  // By an earlier release.
  whatsApp.backlog.refuse('STATUS');
  whatsApp.statusUpdate(friend, 'NEW STATUS', 'status');
  const picture = { imageMessage: await whatsApp.offerFile(Buffer.alloc(100_000, 'a picture'), 'image') };
  const night = Array.from({ length: 300 }, (_, index) => `NIGHT ${index}`);
  for (const [index, name] of night.entries()) {
    whatsApp.message(ana, name, index === 150 ? picture : { conversation: name });
  }
  whatsApp.breaks = 1;

  const isTold = (words: string) => async () =>
    (await accountOf(ask))?.lastError?.includes(words) || undefined;
  await until(program, isTold('第 1 次'));
  whatsApp.state = 'up';
  const pages = [
    { from: 'proxy', status: 502 },
    { from: 'proxy', status: 407 },
    { from: 'site', status: 503 },
  ] as const;
  for (const page of pages) {
    whatsApp.errorPage = page;
    // The user is quicker than the next attempt.
    await connect();
    await until(program, isTold(`${page.status}`));
  }
  whatsApp.errorPage = undefined;
  whatsApp.resets = 1;
  await connect();
  await until(program, async () => (whatsApp.resets === 0 && (await isTold('第 5 次')())) || undefined);
  await connect();
  await until(program, isOnline);

  const messages = async () => {
    const [chat] = await ask<Conversation[]>('GET', '/conversations');
    return chat ? ask<Message[]>('GET', `/conversations/${chat.id}/messages`) : [];
  };
  const stored = await until(program, async () => {
    const all = await messages();
    return all.length >= night.length && all[150]?.media?.available ? all : undefined;
  });
  expect(stored.map(({ providerMessageId }) => providerMessageId)).toEqual(night);
});
