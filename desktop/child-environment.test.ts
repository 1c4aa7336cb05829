import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { parseProxyUrl } from '../server/config.ts';
import { newDataRoot } from '../test/builders/api-process.ts';
import { buildChildEnvironment } from './child-environment.ts';
import { desktopProxyDefaults, proxyUrlFromRule, terminalProxy } from './system-proxy.ts';

test.for([
  ['PROXY 127.0.0.1:7890; DIRECT', 'http://127.0.0.1:7890'],
  ['DIRECT; PROXY 127.0.0.1:7890', ''],
  ['SOCKS 10.0.0.1:1080', 'socks5://10.0.0.1:1080'],
  ['HTTPS proxy.example:443', 'https://proxy.example'],
  ['PROXY proxy.example; QUIC a.example:1; PROXY me:secret@b.example:2; SOCKS5 [::1]:3', 'socks5://[::1]:3'],
  ['PROXY', ''],
] as const)('the system rule "%s" gives "%s"', ([rule, url]) => {
  expect(proxyUrlFromRule(rule)).toBe(url);
});

test.for([
  [{ HTTPS_PROXY: 'http://127.0.0.1:7890/', ALL_PROXY: 'socks5://127.0.0.1:7891' }, 'http://127.0.0.1:7890'],
  [{ https_proxy: '', all_proxy: 'socks5h://127.0.0.1:7891' }, 'socks5://127.0.0.1:7891'],
  [{ https_proxy: 'proxy.example:8080' }, 'http://proxy.example:8080'],
  [{ HTTPS_PROXY: 'http://me:s%40@proxy.example:8080' }, 'http://me:s%40@proxy.example:8080'],
  [{ ALL_PROXY: 'socks4://127.0.0.1:1' }, ''],
  [{ HTTP_PROXY: 'http://127.0.0.1:7890' }, ''],
] as const)('a terminal with %j has the proxy "%s"', ([environment, url]) => {
  expect(terminalProxy(environment)).toBe(url);
  expect(() => parseProxyUrl('WA_WEB_PROXY_URL', url)).not.toThrow();
});

test('a proxy of the user’s own stays; the system’s answer is waited for only so long', async () => {
  const never = () => new Promise<string>(() => {});
  expect(
    await desktopProxyDefaults(never, { META_PROXY_URL: 'http://own:1', WA_WEB_PROXY_URL: ' ' }, 10),
  ).toEqual({
    META_PROXY_URL: 'http://own:1',
    WA_WEB_PROXY_URL: '',
  });
  const fails = () => Promise.reject(new Error('no such script'));
  expect(await desktopProxyDefaults(fails, {})).toEqual({ META_PROXY_URL: '', WA_WEB_PROXY_URL: '' });
});

test('the services take their settings from the file, then from the program, and stay on this computer', async () => {
  const dataRoot = newDataRoot();
  const resolveProxy = async (url: string) => (url.includes('whatsapp') ? 'PROXY a.example:1' : 'DIRECT');
  const build = (environment: NodeJS.ProcessEnv) =>
    buildChildEnvironment({ dataRoot, environment, resolveProxy });

  expect(await build({ NODE_ENV: 'production', HOST: '0.0.0.0' })).toEqual({
    VORN_DATA_ROOT: dataRoot,
    DESKTOP_ACTIONS_ENABLED: 'true',
    NODE_ENV: 'development',
    WHATSAPP_STANDALONE: 'true',
    DATABASE_CLIENT: 'embedded',
    NODE_COMPILE_CACHE: join(dataRoot, '.data/cache/scripts'),
    HOST: '127.0.0.1',
    WA_WEB_PROXY_URL: 'http://a.example:1',
    META_PROXY_URL: '',
  });
  writeFileSync(join(dataRoot, '.env'), 'DATABASE_CLIENT=mysql\nNODE_ENV=test\nHOST=0.0.0.0\nAPI_PORT=1\n');
  expect(await build({ API_PORT: '2' })).toMatchObject({
    DATABASE_CLIENT: 'mysql',
    NODE_ENV: 'test',
    HOST: '127.0.0.1',
    API_PORT: '2',
  });
});
