import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { NetworkMode } from '../../shared/network/network-status.ts';
import { serve } from '../../test/builders/loopback-server.ts';
import { startHttpProxy, startSilentProxy, startSocksProxy } from '../../test/stand-ins/proxies.ts';
import { EncryptionService } from '../security/encryption.ts';
import { isProxiedHost, NetworkProxyService, validateNetworkProxy } from './proxy-service.ts';

const folders: string[] = [];
let path: string;
beforeEach(async () => {
  const folder = await mkdtemp(join(tmpdir(), 'network-proxy-'));
  folders.push(folder);
  path = join(folder, 'config', 'network-proxy.json');
});
afterAll(() => Promise.all(folders.map((folder) => rm(folder, { recursive: true }))));

type Needs = ConstructorParameters<typeof NetworkProxyService>[0];
async function start(changes: Partial<Needs> = {}) {
  const service = new NetworkProxyService({
    path,
    encryption: new EncryptionService(Buffer.alloc(32, 1)),
    config: { waWebProxyUrl: 'http://sys:tem@10.0.0.1:8080/', metaProxyUrl: undefined },
    now: () => Date.parse('2026-03-01T08:00:00Z'),
    ...changes,
  });
  await service.load();
  return service;
}

test('each owner chooses a way; without a choice the system decides', async () => {
  const service = await start();
  const automatic = {
    configured: false,
    mode: 'automatic',
    proxyUrl: '',
    configFile: path,
    whatsapp: { address: 'http://10.0.0.1:8080', source: 'environment' },
    meta: { address: '直连', source: 'direct' },
  };
  expect(service.status('u_wang')).toEqual(automatic);

  const address = { address: 'socks5://127.0.0.1:1080', source: 'settings' };
  const manual = { configured: true, mode: 'manual', whatsapp: address, meta: address };
  expect(await service.save('u_wang', ' socks5://127.0.0.1:1080 ')).toMatchObject(manual);
  expect((await start()).status('u_wang')).toMatchObject(manual);
  expect(service.status('u_li')).toEqual(automatic);

  const direct = { address: '直连', source: 'settings' };
  expect(await service.save('u_wang', 'http://127.0.0.1:1', 'direct')).toMatchObject({
    configured: true,
    mode: 'direct',
    proxyUrl: '',
    whatsapp: direct,
    meta: direct,
  });
  expect(await service.save('u_wang', 'http://127.0.0.1:1', 'automatic')).toEqual(automatic);
});

test('only Meta hosts are reached through the owner’s proxy, each proxy with one set of agents', async () => {
  const service = await start();
  await service.save('u_wang', 'http://127.0.0.1:7890');
  const { dispatcher } = service.forOwner('u_wang', 'whatsapp') ?? {};
  expect(dispatcher).toBeDefined();
  expect(service.metaInit('u_wang', 'https://graph.facebook.com/v23.0/me').dispatcher).toBe(dispatcher);
  expect(service.metaInit('u_wang', 'http://127.0.0.1:4188/api/customers')).toEqual({});
  expect(service.metaInit('u_li', 'https://graph.facebook.com/v23.0/me')).toEqual({});
  await service.close();
});

test('the file never holds a password in the clear, and an old one only until the next save', async () => {
  const proxyUrl = 'http://wang:s3cret$&@127.0.0.1:7890/';
  const old = { version: 1, owners: { u_wang: { proxyUrl, updatedAt: '2025-01-01T00:00:00.000Z' } } };
  await mkdir(join(path, '..'));
  await writeFile(path, JSON.stringify(old));
  const service = await start();
  expect(service.resolve('u_wang', 'meta')).toEqual({ url: proxyUrl, source: 'settings' });
  await service.save('u_li', 'socks5://li:s3cret@127.0.0.1:1080');

  const file = await readFile(path, 'utf8');
  expect(file).not.toMatch(/s3cret|wang:|li:/);
  expect(JSON.parse(file).owners.u_wang).toMatchObject({
    proxyUrl: 'http://127.0.0.1:7890/',
    credentials: expect.stringContaining('ciphertext'),
  });
  const next = await start();
  expect(next.resolve('u_wang', 'meta').url).toBe(proxyUrl);
  expect(next.status('u_li')).toMatchObject({
    proxyUrl: 'socks5://li:s3cret@127.0.0.1:1080',
    whatsapp: { address: 'socks5://127.0.0.1:1080' },
  });
  const withOtherKey = await start({ encryption: new EncryptionService(Buffer.alloc(32, 2)) });
  expect(withOtherKey.resolve('u_wang', 'meta').url).toBe('http://127.0.0.1:7890/');
});

test.each([
  '{"version":1,"own',
  '{"version":2,"owners":{}}',
  '{"version":1,"owners":{"u_wang":{"proxyUrl":"ftp://127.0.0.1","updatedAt":""}}}',
])('an unreadable file ends the start and stays: %s', async (content) => {
  await mkdir(join(path, '..'));
  await writeFile(path, content);
  const message = '网络代理配置无法读取，请检查 .data/config/network-proxy.json 的格式和权限';
  await expect(start()).rejects.toThrow(message);
  expect(await readFile(path, 'utf8')).toBe(content);
});

test('a setting that can’t be written is refused and not used', async () => {
  const service = await start();
  await writeFile(join(path, '..'), 'a file where the folder should be');
  await expect(service.save('u_wang', 'http://127.0.0.1:7890')).rejects.toMatchObject({
    code: 'NETWORK_SETTINGS_WRITE_FAILED',
    httpStatus: 503,
  });
  expect(service.status('u_wang')).toMatchObject({ configured: false });
});

test.each([
  ['', ''],
  [' http://127.0.0.1:7890', 'http://127.0.0.1:7890/'],
  ['SOCKS5://127.0.0.1:1080', 'socks5://127.0.0.1:1080'],
  ['https://me:pw@proxy.example', 'https://me:pw@proxy.example/'],
  ['127.0.0.1:7890', null],
  ['localhost:7890', null],
  ['socks5:///', null],
  ['http://127.0.0.1:7890/pac', null],
  ['http://127.0.0.1:7890?', null],
])('the address %j is taken as %j', (value, expected) => {
  if (expected !== null) expect(validateNetworkProxy(value)).toBe(expected);
  else expect(() => validateNetworkProxy(value)).toThrow('代理地址格式无效');
});

test.each([
  ['https://facebook.com', true],
  ['https://Graph.Facebook.com/v23.0', true],
  ['https://scontent.xx.fbcdn.net/a.jpg', true],
  ['https://notfacebook.com', false],
  ['https://facebook.com.example', false],
  ['facebook.com', false],
])('%s is a Meta host: %s', (url, expected) => {
  expect(isProxiedHost(url)).toBe(expected);
});

/** A site that answers with the status that its path names, or never. */
async function startSite() {
  const server = createServer((request, response) => {
    const status = Number(request.url?.slice(1));
    if (status) response.writeHead(status, { location: '/500' }).end('page');
  });
  const url = await serve(server);
  return { url, port: Number(new URL(url).port) };
}

test('a connection test tells what the user can do', async () => {
  const { url, port } = await startSite();
  const http = await startHttpProxy({ port });
  const socks = await startSocksProxy({ port });
  const locked = await startHttpProxy({ port, login: 'me:s3cret' });
  const lockedSocks = await startSocksProxy({ port, login: 'me:s3cret' });
  const silent = await startSilentProxy();
  const closed = 'http://127.0.0.1:1';
  const unusable = '代理不可用，请确认地址、端口和代理程序';
  const cases: [string, string, NetworkMode, string, boolean, string][] = [
    ['', '/301', 'direct', closed, true, '已连通（HTTP 301）'],
    ['', '/', 'direct', closed, false, '直连超时，当前网络可能需要代理'],
    [closed, '', 'direct', closed, false, '无法连接，网络可能需要代理或目标服务暂时异常'],
    ['', '/401', 'manual', http.url, false, '服务返回 HTTP 401'],
    ['', '/200', 'manual', socks.url, true, '已连通（HTTP 200）'],
    ['', '/', 'manual', socks.url, false, '访问超时，请检查代理是否可用'],
    ['', '/', 'manual', silent.url, false, '访问超时，请检查代理是否可用'],
    ['', '/', 'manual', silent.url.replace('http', 'socks5'), false, '访问超时，请检查代理是否可用'],
    ['', '/200', 'manual', closed, false, unusable],
    ['', '/200', 'manual', locked.url, false, '服务返回 HTTP 407，请检查代理凭据'],
    ['', '/200', 'manual', locked.url.replace('//', '//me:s3cret@'), true, '已连通（HTTP 200）'],
    ['', '/200', 'manual', lockedSocks.url.replace('//', '//me:wrong@'), false, unusable],
  ];
  for (const [site, page, mode, proxyUrl, ok, message] of cases) {
    const whatsapp = (site || url) + page;
    const service = await start({
      testUrls: { whatsapp, meta: url },
      testLimitMs: page === '/' ? 100 : 60_000,
    });
    const { results } = await service.test('u_wang', { target: 'whatsapp', mode, proxyUrl });
    expect(results).toMatchObject([{ target: 'whatsapp', url: whatsapp, ok, message }]);
    expect(JSON.stringify(results)).not.toMatch(/s3cret|wrong/);
    await service.close();
  }
});

test('a connection test takes the way that the page shows, else the owner’s', async () => {
  const { url, port } = await startSite();
  const [system, saved, typed] = await Promise.all([1, 2, 3].map(() => startHttpProxy({ port })));
  if (!system || !saved || !typed) throw new Error('no proxies');
  const service = await start({
    config: { waWebProxyUrl: system.url, metaProxyUrl: undefined },
    testUrls: { whatsapp: `${url}/200`, meta: `${url}/401` },
  });
  await service.save('u_wang', saved.url);
  const used = () => [system, saved, typed].map(({ targets }) => targets.splice(0).length > 0);

  expect(await service.test('u_wang', {})).toMatchObject({
    results: [
      { target: 'whatsapp', ok: true, status: 200, elapsedMs: expect.any(Number) },
      { target: 'meta', ok: true, status: 401, message: '已连通（HTTP 401）' },
    ],
  });
  expect(used()).toEqual([false, true, false]);
  await service.test('u_wang', { mode: 'automatic', proxyUrl: typed.url });
  expect(used()).toEqual([true, false, false]);
  await service.test('u_wang', { proxyUrl: typed.url });
  expect(used()).toEqual([false, false, true]);
  await service.test('u_wang', { proxyUrl: '' });
  expect(used()).toEqual([false, false, false]);
  await expect(service.test('u_wang', { proxyUrl: '127.0.0.1:7890' })).rejects.toMatchObject({
    httpStatus: 422,
  });
  await service.close();
});
