import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage, request } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { type RealtimeEvent, realtimeEventName } from '../shared/realtime-event.ts';
import { newDataRoot, runtimeRecord, startProgram, until, untilGone } from '../test/builders/api-process.ts';
import { serve } from '../test/builders/loopback-server.ts';
import { openPage } from '../test/builders/realtime-page.ts';
import { sessionToken } from '../test/builders/session-token.ts';
import { freePort } from '../test/engines/server-process.ts';
import { agentBinary, scriptAgent } from '../test/stand-ins/agent-cli.ts';
import { scriptSpeech, speechBinary } from '../test/stand-ins/speech-server.ts';
import { openDatabase } from './db/open-database.ts';

const secret = 'a secret that the CRM signs with';
const hosted = { CRM_JWT_SECRET: secret, ALLOW_DEMO_PROVIDER: 'true' };

type Answer = { id: string; conversationId: string; queued: number; length: number };

/** The server, and a way to ask it as somebody. */
async function startServer(root: string, environment: Record<string, string> = hosted) {
  const { program, ended } = await startProgram('server/main.ts', root, environment);
  const { apiPort } = await until(program, () => runtimeRecord(root));
  const url = `http://127.0.0.1:${apiPort}`;
  const as = (userId: string) => {
    const authorization = `Bearer ${sessionToken(secret, userId)}`;
    const headers = { authorization, 'content-type': 'application/json' };
    return {
      headers,
      async ask(method: string, path: string, body?: object) {
        const response = await fetch(`${url}/api/v1${path}`, {
          method,
          headers,
          ...(body && { body: JSON.stringify(body) }),
        });
        return { status: response.status, body: (await response.json()) as Answer };
      },
    };
  };
  return { program, ended, url, as };
}

type Caller = ReturnType<Awaited<ReturnType<typeof startServer>>['as']>;

/** A connected demo account with one customer who has written. */
async function startChat({ ask }: Caller, customer: string) {
  const account = { name: 'Demo', provider: 'demo', purposeLabel: '', leadTypes: [], region: '' };
  const { id: accountId } = (await ask('POST', '/accounts', account)).body;
  await ask('POST', `/accounts/${accountId}/connect`);
  const inbound = { accountId, displayName: customer, phone: '+34600000118', body: `I am ${customer}` };
  const { conversationId } = (await ask('POST', '/demo/inbound', inbound)).body;
  return { accountId, conversationId };
}

/** What the embedded engine notes about itself: 1 after an orderly end, 6 while it is open or was killed. */
function databaseState(root: string): number | undefined {
  return readFileSync(join(root, '.data/whatsapp/pgdata/global/pg_control'))[16];
}

test('takes the next free port, and refuses a second server on its data root', async () => {
  const occupied = Number(new URL(await serve(createServer())).port);
  const root = newDataRoot();
  const { program, ended, url } = await startServer(root, { API_PORT: String(occupied) });
  const record = runtimeRecord(root);
  expect(record).toMatchObject({ pid: program.pid, apiPid: program.pid, requestedApiPort: occupied });
  expect(record?.apiPort).toBeGreaterThan(occupied);
  expect(await (await fetch(`${url}/api/health/ready`)).json()).toMatchObject({
    ready: true,
    apiPort: record?.apiPort,
    requestedApiPort: occupied,
  });

  const second = await (await startProgram('server/main.ts', root)).ended;
  expect(second).toEqual({ code: 1, output: expect.stringContaining(`已在运行（进程 ${program.pid}）`) });
  expect((await fetch(`${url}/api/health/live`)).status).toBe(200);

  program.kill('SIGINT');
  expect(await ended).toEqual({ code: 0, output: expect.stringContaining('API 端口被占用，已顺延') });
  expect(existsSync(join(root, '.data/workbench.lock'))).toBe(false);
});

test('owners never see each other’s records and events', async () => {
  const { url, as } = await startServer(newDataRoot());
  const [anna, boris] = [as('u_anna'), as('u_boris')];
  const seen = { anna: [] as RealtimeEvent[], boris: [] as RealtimeEvent[] };
  for (const [name, { headers }] of Object.entries({ anna, boris })) {
    const page = openPage(url, { authorization: headers.authorization });
    page.on(realtimeEventName, (event) => seen[name as keyof typeof seen].push(event));
    await new Promise<void>((resolve) => page.once('connect', resolve));
  }
  const chats = { anna: await startChat(anna, 'Carmen'), boris: await startChat(boris, 'Diego') };
  await expect.poll(() => JSON.stringify(seen.boris)).toContain('I am Diego');

  for (const name of ['anna', 'boris'] as const) {
    const accounts = new Set(seen[name].map(({ accountId }) => accountId));
    expect(accounts).toEqual(new Set([chats[name].accountId]));
  }
  const { accountId, conversationId } = chats.anna;
  for (const [path, status] of [
    [`/conversations/${conversationId}/messages`, 404],
    [`/conversations?accountId=${accountId}`, 404],
  ] as const) {
    expect([path, (await boris.ask('GET', path)).status]).toEqual([path, status]);
  }
  for (const path of ['/accounts', '/contacts', '/conversations']) {
    const { body } = await boris.ask('GET', path);
    expect(body).toHaveLength(1);
    expect(JSON.stringify(body)).not.toContain(accountId);
  }
});

test('stops in good order in the middle of an upload and of waiting sends', async () => {
  const root = newDataRoot();
  const { program, ended, url, as } = await startServer(root);
  const anna = as('u_anna');
  const { accountId, conversationId } = await startChat(anna, 'Carmen');
  const sends = [1, 2, 3, 4].map((number) =>
    anna.ask('POST', `/conversations/${conversationId}/messages`, {
      accountId,
      clientMessageId: `message-${number}`,
      body: `Line ${number}`,
    }),
  );
  // They come in on connections of their own, and so in any order.
  expect((await Promise.race(sends)).status).toBe(201);
  const query = `accountId=${accountId}&clientMessageId=upload-1&kind=file&fileName=a.pdf&mimeType=application/pdf`;
  const upload = request(`${url}/api/v1/conversations/${conversationId}/media?${query}`, {
    method: 'POST',
    headers: { authorization: anna.headers.authorization, 'content-length': 2000 },
  });
  const answer = once(upload, 'response') as Promise<[IncomingMessage]>;
  upload.write(Buffer.alloc(1000));
  await until(program, async () => {
    const { body } = await anna.ask('GET', '/workbench/operations');
    return body.queued >= 2 || undefined;
  });

  program.kill('SIGTERM');
  program.kill('SIGHUP');
  const answers = await Promise.all(sends);
  const paused = answers.flatMap(({ status, body }, index) =>
    status === 201 ? [] : { status, body, line: `Line ${index + 1}` },
  );
  expect(paused[0]).toMatchObject({
    status: 503,
    body: { code: 'SEND_PAUSED', error: '应用已暂停发送，队列已保存，重启后继续' },
  });
  upload.end(Buffer.alloc(1000));
  const [refusal] = await answer;
  expect([refusal.statusCode, await json(refusal)]).toMatchObject([
    503,
    { code: 'SEND_PAUSED', details: { accepted: false } },
  ]);
  expect((await ended).code).toBe(0);

  expect(existsSync(join(root, '.data/workbench.lock'))).toBe(false);
  expect(databaseState(root)).toBe(1);
  const queue = JSON.parse(readFileSync(join(root, '.data/config/send-queue.json'), 'utf8'));
  for (const { line } of paused) {
    expect(queue.jobs).toContainEqual(
      expect.objectContaining({ state: 'queued', command: expect.objectContaining({ body: line }) }),
    );
  }
});

test('a stop that comes during the start closes what has been opened', async () => {
  const root = newDataRoot();
  const { program, ended } = await startProgram('server/main.ts', root);
  await until(program, () => existsSync(join(root, '.data/whatsapp')) || undefined);
  program.kill('SIGTERM');
  expect((await ended).code).toBe(0);
  expect(runtimeRecord(root)).toBeUndefined();
  expect(existsSync(join(root, '.data/workbench.lock'))).toBe(false);
  expect(databaseState(root)).toBe(1);
});

/** A file on a disk without any space left, where the system has one. */
const fullDisk = '/dev/full';

test.skipIf(!existsSync(fullDisk))('answers and stops while its log can’t be written', async () => {
  const root = newDataRoot();
  const server = spawn(process.execPath, ['server/main.ts'], {
    env: { PATH: process.env.PATH, VORN_DATA_ROOT: root, API_PORT: String(await freePort()) },
    stdio: ['ignore', openSync(fullDisk, 'w'), 'inherit'],
  });
  onTestFinished(() => {
    server.kill('SIGKILL');
  });
  const ended = once(server, 'exit');
  const { apiPort } = await until(server, () => runtimeRecord(root));
  expect((await fetch(`http://127.0.0.1:${apiPort}/api/health/ready`)).status).toBe(200);
  server.kill('SIGTERM');
  expect(await ended).toEqual([0, null]);
});

test('ends once its database has broken down, in which all that was stored is found again', async () => {
  const root = newDataRoot();
  const embeddedDbPath = join(root, '.data/whatsapp/pgdata');
  const before = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  // Fills the current file of the journal up to its last half megabyte.
  await before.query(
    `SELECT pg_logical_emit_message(false, '', repeat('x', 16252928 - file_offset))
     FROM pg_walfile_name_offset(pg_current_wal_insert_lsn())`,
  );
  await before.close();
  const { ended, as } = await startServer(root);
  const { accountId } = await startChat(as('u_anna'), 'Carmen');

  // Where the journal's next file belongs, none can be made.
  const journal = join(embeddedDbPath, 'pg_wal');
  renameSync(journal, `${journal}.away`);
  const write = () => {
    const body = randomBytes(7500).toString('base64');
    const message = { accountId, displayName: 'Carmen', phone: '+34600000118', body };
    return as('u_anna').ask('POST', '/demo/inbound', message);
  };
  let stored = 1;
  while ((await write().catch(() => undefined))?.status === 201) stored++;
  expect(await ended).toEqual({ code: 1, output: expect.stringContaining('make room and start again') });

  renameSync(`${journal}.away`, journal);
  const after = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  const { rows } = await after.query('SELECT id FROM messages');
  await after.close();
  expect(rows.length).toBeGreaterThanOrEqual(stored);
});

test('a wrong setting ends the start with its one message, before anything is created', async () => {
  const root = newDataRoot();
  const { ended } = await startProgram('server/main.ts', root, { API_PORT: '80a' });
  const { code, output } = await ended;
  expect(code).toBe(1);
  expect(output.trim().split('\n')).toEqual([
    expect.stringContaining('API_PORT must be an integer between 1 and 65535'),
  ]);
  expect(readdirSync(root)).toEqual([]);
});

test('a settings file that can’t be read ends the start and stays as it is', async () => {
  const root = newDataRoot();
  const file = join(root, '.data/config/operations.json');
  mkdirSync(join(root, '.data/config'), { recursive: true });
  writeFileSync(file, '{"version":1,"owners":');
  const { code, output } = await (await startProgram('server/main.ts', root)).ended;
  expect(code).toBe(1);
  expect(output).toContain('操作策略配置无法读取，请检查配置文件');
  expect(readFileSync(file, 'utf8')).toBe('{"version":1,"owners":');
  expect(databaseState(root)).toBe(1);
});

test.each(['SIGTERM', 'SIGKILL'] as const)('%s also ends the programs that run beside it', async (signal) => {
  const [agent, speech] = [scriptAgent({}), scriptSpeech({})];
  const { AGENT_SCRIPT = '', AGENT_LOG = '', SPEECH_SCRIPT = '', SPEECH_LOG = '' } = process.env;
  const { program, ended, as } = await startServer(newDataRoot(), {
    ...hosted,
    AGENT_SCRIPT,
    AGENT_LOG,
    SPEECH_SCRIPT,
    SPEECH_LOG,
    VELMORA_ZERUDEROR_BIN: agentBinary,
    VELMORA_CLI_WARM: 'true',
    WHISPER_SERVER_BIN: speechBinary,
    WHISPER_MODEL_PATH: import.meta.filename,
    WHISPER_SERVER_PORT: String(await freePort()),
  });
  expect(await as('u_anna').ask('POST', '/call-transcribe/warm')).toMatchObject({ status: 200 });
  // One tells its version, two wait for work.
  await agent.seen('start', 3);
  program.kill(signal);
  await ended;
  for (const { pid } of [...agent.events('start'), ...speech.events('start')]) await untilGone(pid);
});
