import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, type RequestListener, request } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { RealtimeHub } from '../server/http/realtime-hub.ts';
import { realtimeEventName } from '../shared/realtime-event.ts';
import { serve } from '../test/builders/loopback-server.ts';
import { nextEvent, openPage } from '../test/builders/realtime-page.ts';
import { createDesktopWeb } from './web-host.ts';

const token = 'ab'.repeat(32);
const MB = 1024 * 1024;

/** A web host before an API server that answers with the given listener; without one the server is still starting. */
async function startWeb(answer?: RequestListener) {
  const clientFolder = await mkdtemp(join(tmpdir(), 'quorvel-client-'));
  await mkdir(join(clientFolder, 'assets'));
  await writeFile(join(clientFolder, 'index.html'), 'entry page');
  await writeFile(join(clientFolder, 'assets', 'main.js'), 'script');
  const api = createServer(answer);
  const apiPort = Number(new URL(await serve(api)).port);
  const web = createDesktopWeb({ clientFolder, apiPort: () => (answer ? apiPort : undefined), token });
  onTestFinished(async () => {
    await web.close();
    await rm(clientFolder, { recursive: true });
  });
  return { api, web, ...(await web.listen(0)) };
}

test('the client is served below its base path and without it', async () => {
  const { origin } = await startWeb();
  const read = async (path: string) => {
    const response = await fetch(origin + path);
    expect(response.headers.get('x-content-type-options')).toBe('nosniff');
    expect(response.headers.get('x-frame-options')).toBe('SAMEORIGIN');
    return response.ok ? response.text() : response.status;
  };
  for (const path of ['/', '/quendral', '/quendral/', '/quendral?view=crm', '/quendral/assets']) {
    expect(await read(path)).toBe('entry page');
  }
  expect(await read('/quendral/assets/main.js')).toBe('script');
  expect(await read('/assets/main.js')).toBe('script');
  expect(await read('/apis')).toBe(404);
  expect(await read('/quendral/socket.iox')).toBe(404);
  expect(await read('/..%2f..%2fetc/passwd')).toBe(404);
});

test('who opens the page by the computer’s other name is led to the one under which it may write', async () => {
  const { origin, port } = await startWeb();
  const asked = request(`${origin}/quendral/?view=crm`, { headers: { host: `localhost:${port}` } });
  const [{ statusCode, headers }] = await once(asked.end(), 'response');
  expect([statusCode, headers.location]).toEqual([302, `${origin}/quendral/?view=crm`]);
});

test('a request reaches the API server with the token in place of its own credentials', async () => {
  const { origin } = await startWeb((request, response) => {
    const { authorization, 'x-file-name': name } = request.headers;
    response.writeHead(201, 'Stored', [
      ['Set-Cookie', 'a=1'],
      ['Set-Cookie', 'b=2'],
      ['X-Seen', [request.method, request.url, authorization, name].join(' ')],
    ]);
    response.end();
  });
  for (const [path, seen] of [
    ['/quendral/api/v1/contacts?q=%E7%8E%8B', '/api/v1/contacts?q=%E7%8E%8B'],
    ['/quendral/api', '/api'],
    ['/api?x', '/api?x'],
  ] as const) {
    const headers = { origin, authorization: 'Bearer stolen', 'x-file-name': 'a.pdf' };
    const response = await fetch(origin + path, { method: 'DELETE', headers });
    expect([response.status, response.statusText]).toEqual([201, 'Stored']);
    expect(response.headers.getSetCookie()).toEqual(['a=1', 'b=2']);
    expect(response.headers.get('x-seen')).toBe(`DELETE ${seen} Bearer ${token} a.pdf`);
  }
});

/** Unlike `fetch` it lets the caller name the host. */
async function statusFor(url: string, headers: Record<string, string>) {
  const [response] = await once(request(url, { headers }).end(), 'response');
  response.setEncoding('utf8');
  return [response.statusCode, (await response.toArray()).join('')];
}

test('foreign pages are refused', async () => {
  const { origin, port } = await startWeb((_request, response) => response.end('private'));
  const url = `${origin}/quendral/api/v1/contacts`;
  for (const headers of [
    { origin: 'https://evil.example' },
    { origin: `http://localhost:${port}` },
    { origin: 'null' },
    { 'sec-fetch-site': 'cross-site' },
    { host: `evil.example:${port}` },
    { host: `127.0.0.1.evil.example:${port}`, 'sec-fetch-site': 'same-origin' },
  ]) {
    expect(await statusFor(url, headers)).toEqual([403, 'Forbidden']);
  }
  for (const headers of [{ origin }, { host: `localhost:${port}` }, { 'sec-fetch-site': 'none' }]) {
    expect(await statusFor(url, headers)).toEqual([200, 'private']);
  }
});

test('says so while the API server is starting and when it is gone', async () => {
  const starting = await startWeb();
  const early = await fetch(`${starting.origin}/api/health/ready`);
  expect([early.status, await early.json()]).toEqual([
    503,
    { error: '服务正在启动', code: 'SERVER_STARTING' },
  ]);

  const { api, origin } = await startWeb((_request, response) => response.end());
  await fetch(`${origin}/api/health/ready`);
  api.close();
  api.closeAllConnections();
  // Browsers look at the answer only when the whole upload has been taken.
  const upload = request(`${origin}/api/v1/upload`, { method: 'POST' }).end(Buffer.alloc(20 * MB));
  const [[late]] = await Promise.all([once(upload, 'response'), once(upload, 'finish')]);
  expect([late.statusCode, late.headers['content-type']]).toEqual([502, 'application/json']);
  expect(JSON.parse(String(Buffer.concat(await late.toArray())))).toEqual({
    error: '本地服务暂时不可用，请从托盘重新连接',
  });
});

test('bodies flow through in both directions while they are sent', async () => {
  const { origin } = await startWeb((request, response) => request.pipe(response));
  const upload = request(`${origin}/api/echo`, {
    method: 'DELETE',
    headers: { 'transfer-encoding': 'chunked' },
  });
  upload.write('first');
  const [reply] = await once(upload, 'response');
  expect(String((await once(reply, 'data'))[0])).toBe('first');
  upload.end('last');
  expect(String((await once(reply, 'data'))[0])).toBe('last');

  const chunks = Array.from({ length: 40 }, (_, index) => Buffer.alloc(MB, index));
  const body = Readable.toWeb(Readable.from(chunks));
  const response = await fetch(`${origin}/api/echo`, { method: 'POST', body, duplex: 'half' });
  expect(Buffer.concat(chunks).equals(Buffer.from(await response.arrayBuffer()))).toBe(true);
});

test('whoever breaks off is noticed on the other side', async () => {
  const { api, origin } = await startWeb((request, response) => {
    response.write('half a file');
    if (request.url === '/api/broken') setImmediate(() => response.destroy());
  });
  await expect(fetch(`${origin}/api/broken`).then((response) => response.text())).rejects.toThrow();

  const arrived = once(api, 'request');
  const page = new AbortController();
  await fetch(`${origin}/api/slow`, { signal: page.signal });
  const [, response] = await arrived;
  page.abort();
  await once(response, 'close');
  expect(response.writableFinished).toBe(false);
});

test('the real-time connection gets the token too', async () => {
  const { api, web, origin } = await startWeb((_request, response) => response.end());
  const hub = new RealtimeHub({
    server: api,
    webOrigin: origin,
    access: { standalone: { token, webOrigin: origin }, crmJwtSecret: undefined },
  });
  hub.registerAccountOwner('u_admin', 'a-1');
  for (const transports of [['websocket'], ['polling', 'websocket']]) {
    const page = openPage(origin, { origin }, transports);
    await nextEvent(page, 'connect');
    const received = nextEvent(page, realtimeEventName);
    const failure = { provider: 'demo' as const, event: 'test', error: '你好'.repeat(100_000) };
    const event = hub.publish('provider.event.failed', 'a-1', failure);
    expect(await received).toEqual(event);
  }
  const page = openPage(origin, { origin }, ['websocket']);
  await nextEvent(page, 'connect');
  const ended = nextEvent(page, 'disconnect');
  await web.close();
  expect(await ended).toBe('transport close');
});

test('other upgrades are dropped without an answer', async () => {
  const { api, port } = await startWeb((_request, response) => response.end());
  api.on('upgrade', (_request, socket) => socket.end('HTTP/1.1 101 Switching Protocols\r\n\r\n'));
  const upgrade = async (target: string, headers = `Host: 127.0.0.1:${port}`) => {
    const page = connect(port, '127.0.0.1');
    page.write(`GET ${target} HTTP/1.1\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n${headers}\r\n\r\n`);
    return (await page.setEncoding('utf8').toArray()).join('');
  };
  expect(await upgrade('/quendral/socket.io/?EIO=4')).toContain('101');
  expect(await upgrade('/quendral/api/v1')).toBe('');
  expect(await upgrade('/socket.io')).toBe('');
  expect(await upgrade('/socket.io/', `Host: 127.0.0.1:${port}\r\nOrigin: https://evil.example`)).toBe('');
  expect(await upgrade('/socket.io/', 'Host: evil.example')).toBe('');
  api.close();
  api.closeAllConnections();
  expect(await upgrade('/socket.io/')).toBe('');
});
