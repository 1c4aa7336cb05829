import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import { dirname, join } from 'node:path';
import { pino } from 'pino';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { buildContact } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { serve } from '../../test/builders/loopback-server.ts';
import { buildMetaNumber } from '../../test/builders/meta-channel.ts';
import { sessionToken } from '../../test/builders/session-token.ts';
import { storedChats } from '../../test/builders/stored-chats.ts';
import { GraphApi } from '../../test/stand-ins/graph-api.ts';
import { ManualClock } from '../../test/stand-ins/manual-clock.ts';
import { WhatsAppServer } from '../../test/stand-ins/whatsapp/whatsapp-server.ts';
import { loadConfig } from '../config.ts';
import { tellChatTime } from '../db/chat-time.ts';
import { openDatabase } from '../db/open-database.ts';
import type { MediaContent } from '../providers/channel-provider.ts';
import { afterSendSteps } from './after-send.ts';
import { closeRuntime, endConnections } from './close-runtime.ts';
import { buildServer, createAppRuntime } from './create-runtime.ts';
import { keepSweeping } from './expired-media.ts';
import { reconnectLinkedAccounts } from './returning-accounts.ts';

/** The data root of this file. Modules read it when they are loaded. */
const root = await vi.hoisted(async () => {
  const { mkdtempSync } = await import('node:fs');
  const { tmpdir } = await import('node:os');
  const folder = mkdtempSync(`${tmpdir()}/quorvel-root-`);
  process.env.VORN_DATA_ROOT = folder;
  return folder;
});
afterAll(() => rmSync(root, { recursive: true }));

const secret = 'a secret that the CRM signs with';

function testConfig(given: Record<string, string> = {}) {
  return loadConfig({
    NODE_ENV: 'test',
    EMBEDDED_DB_PATH: randomUUID(),
    CRM_JWT_SECRET: secret,
    ALLOW_DEMO_PROVIDER: 'true',
    ...given,
  });
}

test('in production the server itself serves the page, which asks under its own path', async () => {
  const config = testConfig({ ALLOW_DEMO_PROVIDER: 'false' });
  const logger = pino({ enabled: false });
  const database = await openDatabase(config);
  const { base, features } = await buildServer({
    config: { ...config, nodeEnv: 'production' },
    logger,
    database,
  });
  onTestFinished(() => closeRuntime(base, features));
  const url = await serve(base.server);

  const authorization = `Bearer ${sessionToken(secret, 'u_anna')}`;
  for (const [path, status, content] of [
    ['/', 200, '<title>Quorvel</title>'],
    ['/quendral/', 200, '<title>Quorvel</title>'],
    ['/quendral/?view=crm', 200, '<title>Quorvel</title>'],
    ['/quendral/crm/customers', 200, '<title>Quorvel</title>'],
    ['/quendral/api/health/ready', 200, '"ready":true'],
    ['/quendral/api/v1/capabilities', 200, '"whatsapp_web":true'],
    ['/quendral/api/nothing', 404, 'ROUTE_NOT_FOUND'],
    ['/api/v1/demo/inbound', 404, 'ROUTE_NOT_FOUND'],
  ] as const) {
    const response = await fetch(url + path, { headers: { authorization } });
    expect([path, response.status]).toEqual([path, status]);
    expect(await response.text()).toContain(content);
  }
  for (const path of ['/quendral/api/v1/accounts', '/api/v1/nothing']) {
    expect((await fetch(url + path)).status).toBe(401);
  }
});

test('keeps sent attachments as long as their owner wants', async () => {
  const runtime = await createAppRuntime(testConfig());
  onTestFinished(runtime.close);
  const { repository, database, channels, media } = runtime;
  const { id: accountId, ownerUserId } = await buildAccount(database, { provider: 'demo' });
  await channels.connect(accountId);
  const conversation = await buildConversation(database, await buildContact(database, { accountId }));
  const upload = (clientMessageId: string): MediaContent => ({
    accountId,
    conversationId: conversation.id,
    clientMessageId,
    kind: 'file',
    fileName: 'a.pdf',
    mimeType: 'application/pdf',
    buffer: Buffer.from('the bytes'),
    caption: '',
  });
  const send = (clientMessageId: string) => channels.sendMedia(upload(clientMessageId));
  const copyOf = async (id: string) => {
    const copy = await repository.getMessageMediaStorage(ownerUserId, id);
    return copy && media.resolve(copy.storageKey);
  };

  const messages = [await send('upload-1'), await send('upload-2')];
  const [stuck, gone] = await Promise.all(messages.map(({ id }) => copyOf(id)));
  await repository.updateMediaRetentionPolicy('immediate', 0, ownerUserId);
  const unkept = await send('upload-3');
  expect(await copyOf(unkept.id)).toBeNull();
  // A server that was killed before it had noted that all this is done does it again.
  const again = { kind: 'media', command: upload('upload-3') } as const;
  for (const step of afterSendSteps(runtime)) await step(again, unkept);
  const { rows } = await database.query<{ details_json: string }>(
    `SELECT details_json FROM audit_logs WHERE action = 'message.media.sent' ORDER BY created_at`,
  );
  const details = rows.map(({ details_json }) => JSON.parse(details_json));
  expect(details).toEqual([
    { kind: 'file', sizeBytes: 9, retained: true, retentionDays: 90 },
    { kind: 'file', sizeBytes: 9, retained: true, retentionDays: 90 },
    { kind: 'file', sizeBytes: 9, retained: false, retentionDays: 0 },
  ]);

  await database.query(`UPDATE messages SET media_expires_at = '2020-01-01T00:00:00.000Z'`);
  if (!stuck || !gone) throw new Error('The copies are missing');
  rmSync(stuck);
  mkdirSync(stuck);
  // Until a channel has told its time, the date may be wrong; but perhaps none ever does.
  const clock = new ManualClock();
  onTestFinished(keepSweeping(runtime, clock));
  await clock.pass(3_599_999);
  expect(existsSync(gone)).toBe(true);
  await clock.pass(1);
  const copies = () => Promise.all(messages.map(({ id }) => copyOf(id)));
  await expect.poll(copies).toEqual([stuck, null]);
  expect([existsSync(stuck), existsSync(gone)]).toEqual([true, false]);

  rmSync(stuck, { recursive: true });
  writeFileSync(stuck, '');
  tellChatTime(Date.now());
  await expect.poll(copies).toEqual([null, null]);
});

test('what was being read of a picture when the last run was killed is gone', async () => {
  const config = testConfig();
  const [picture, leftover] = ['owner/1.png', '.ocr/tmp/languages-1/eng.traineddata.gz'].map((name) =>
    join(config.workbenchImportsPath, name),
  ) as [string, string];
  for (const path of [picture, leftover]) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '');
  }
  onTestFinished((await createAppRuntime(config)).close);
  expect([picture, leftover].map(existsSync)).toEqual([true, false]);
});

test('a Meta number is linked, written to and answered over HTTP, and is back after a restart', async () => {
  const graph = new GraphApi();
  const metaGraphBaseUrl = `http://127.0.0.1:${await graph.listen()}`;
  onTestFinished(() => graph.close());
  const config = testConfig({ META_GRAPH_BASE_URL: metaGraphBaseUrl });
  const first = await createAppRuntime(config);
  onTestFinished(first.close);
  const url = await serve(first.server);
  async function ask(method: string, path: string, input?: object) {
    const authorization = `Bearer ${sessionToken(secret, 'u_anna')}`;
    const headers = { authorization, 'content-type': 'application/json' };
    const response = await fetch(`${url}/api/v1${path}`, { method, headers, body: JSON.stringify(input) });
    const body = (await response.json()) as { id: string; webhookPath: string };
    return { httpStatus: response.status, ...body };
  }

  const { id: accountId } = await ask('POST', '/accounts', { name: 'Official', provider: 'meta' });
  const secrets = { appSecret: graph.appSecret, verifyToken: 'a token of ours' };
  const app = await ask('POST', '/meta/apps', { name: 'Our app', appId: '123456', ...secrets });
  const { wabaId, phoneNumberId, accessToken } = graph;
  const access = { appConfigId: app.id, wabaId, phoneNumberId, graphApiVersion: 'v23.0' };
  await ask('PUT', `/accounts/${accountId}/meta`, { ...access, accessToken: 'an old token' });
  const refused = await ask('POST', `/accounts/${accountId}/connect`);
  expect(refused).toMatchObject({ httpStatus: 422, code: 'META_CREDENTIAL_INVALID' });
  await ask('PUT', `/accounts/${accountId}/meta`, { ...access, accessToken });
  expect(await ask('POST', `/accounts/${accountId}/connect`)).toMatchObject({ status: 'connected' });

  const text = (id: string, body: unknown) => ({ id, from: '4915112345678', type: 'text', text: { body } });
  const broken = graph.report({ messages: [text('w1', 'Hello'), text('w2', 42)] });
  expect(await graph.deliver(url + app.webhookPath, broken)).toMatchObject({ status: 500 });
  const [chat] = await storedChats(first.repository, accountId);
  expect(chat).toMatchObject({ lastMessage: 'Hello', unreadCount: 1 });
  const send = { accountId, clientMessageId: 'answer-1', body: 'Good morning' };
  expect(await ask('POST', `/conversations/${chat?.id}/messages`, send)).toMatchObject({
    status: 'accepted',
  });
  const template = { accountId, clientMessageId: 'template-1', templateName: 'offer', languageCode: 'en' };
  const sent = await ask('POST', `/conversations/${chat?.id}/template-messages`, template);
  expect(sent).toMatchObject({ status: 'accepted', body: '[Meta 模板] offer (en)' });

  // The server is stopped while the account connects.
  graph.answer = () => new Promise(() => {});
  const connecting = first.channels.connect(accountId);
  await expect
    .poll(async () => (await first.repository.accountOfAnyOwner(accountId))?.status)
    .toBe('connecting');
  await first.close();
  await connecting;
  graph.answer = () => undefined;

  const { repository, database, close } = await createAppRuntime(config);
  onTestFinished(close);
  const { rows } = await database.query('SELECT status, attempts FROM meta_webhook_events');
  expect(rows).toEqual([{ status: 'failed', attempts: 2 }]);
  await expect.poll(async () => (await repository.accountOfAnyOwner(accountId))?.status).toBe('connected');
});

test('a number stays with the account that held it, over a restart and a change of the network', async () => {
  const phone = new WhatsAppServer();
  const graph = new GraphApi();
  graph.number.display_phone_number = `+${phone.number}`;
  const config = testConfig({
    // The key of the account that the test builds.
    SESSION_MASTER_KEY: Buffer.alloc(32, 1).toString('base64'),
    META_GRAPH_BASE_URL: `http://127.0.0.1:${await graph.listen()}`,
    WA_WEB_PROXY_URL: await phone.listen(),
  });
  onTestFinished(() => {
    phone.close();
    graph.close();
  });
  const start = async () => {
    const runtime = await createAppRuntime(config);
    onTestFinished(runtime.close);
    return runtime;
  };

  const first = await start();
  const { accountId: official, owner } = await buildMetaNumber(first.database, graph);
  await first.channels.connect(official);
  const { id: mistaken } = await buildAccount(first.database, { ownerUserId: owner, riskAccepted: true });
  const { code } = await first.whatsAppWeb.requestPairingCode(mistaken, `+${phone.number}`);
  await phone.device.typePairingCode(code);
  const online = async ({ repository }: typeof first) => [
    (await repository.accountOfAnyOwner(official))?.status,
    (await repository.getMetaCredentialSecret(official))?.sendingEnabled,
    (await repository.accountOfAnyOwner(mistaken))?.status,
  ];
  await expect.poll(() => online(first)).toEqual(['connected', true, 'degraded']);
  await first.close();

  const { connections } = phone;
  const second = await start();
  await expect.poll(() => online(second)).toEqual(['connected', true, 'degraded']);
  await reconnectLinkedAccounts(second, owner);
  expect((await second.repository.accountOfAnyOwner(mistaken))?.lastError).toContain('“Official”');
  expect(phone.connections).toBe(connections);
});

test('a service that fails or hangs keeps no other from stopping', async () => {
  const runtime = await createAppRuntime(testConfig());
  const { server, database } = runtime;
  const url = await serve(server);
  vi.spyOn(runtime.queue, 'close').mockRejectedValue(new Error('No space left'));
  vi.spyOn(runtime.channels, 'shutdown').mockReturnValue(new Promise(() => {}));
  await expect(closeRuntime(runtime, runtime.features, 200)).rejects.toThrow('The time is up');
  await expect(fetch(`${url}/api/health/live`)).rejects.toThrow();
  await expect(database.query('SELECT 1')).rejects.toThrow();
});

test('open connections end after their last answer, and at the limit without one', async () => {
  let asked = 0;
  let answerSlowly = () => {};
  const server = createServer((incoming, response) => {
    asked++;
    if (incoming.url === '/slow') answerSlowly = () => response.end('answer');
  });
  const url = await serve(server);
  const answer = fetch(`${url}/slow`).then((response) => response.text());
  const stalled = request(`${url}/upload`, { method: 'POST' });
  stalled.write('half');
  const cut = once(stalled, 'response');
  cut.catch(() => {});
  await expect.poll(() => asked).toBe(2);
  await endConnections(server, () => answerSlowly(), 1000);
  expect(await answer).toBe('answer');
  await expect(cut).rejects.toThrow('socket hang up');
});
