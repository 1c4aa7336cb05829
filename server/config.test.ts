import { execFile } from 'node:child_process';
import { readdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { newDataRoot } from '../test/builders/api-process.ts';
import { projectRoot } from '../tools/runtime/roots.ts';
import { type AppConfig, loadConfig } from './config.ts';

const key = Buffer.alloc(32, 0xfb).toString('base64');
const production = {
  NODE_ENV: 'production',
  DATABASE_CLIENT: 'mysql',
  DATABASE_URL: 'mysql://127.0.0.1/app',
  SESSION_MASTER_KEY: key,
};

test('an empty environment gives the settings of a desktop that someone develops on', () => {
  expect(loadConfig({})).toMatchObject({
    nodeEnv: 'development',
    databaseClient: 'embedded',
    embeddedDbPath: join(projectRoot, '.data/whatsapp/pgdata'),
    networkProxySettingsPath: join(projectRoot, '.data/config/network-proxy.json'),
    autoMigrate: true,
    officialOnly: false,
    host: '127.0.0.1',
    port: 3200,
    webOrigin: 'http://127.0.0.1:5290',
    crmBaseUrl: 'http://127.0.0.1:4188',
    cliWorkspacePath: resolve('.data/cli-workspace'),
  });
});

test.each<[NodeJS.ProcessEnv, Partial<AppConfig>]>([
  [production, { autoMigrate: false, officialOnly: true, cliWarm: true }],
  [{ ...production, META_GRAPH_BASE_URL: 'https://graph.facebook.com/' }, { nodeEnv: 'production' }],
  [{ NODE_ENV: 'test' }, { cliWarm: false, autoChatCache: false, networkProxySettingsPath: undefined }],
  [
    { AUTO_MIGRATE: ' False ', CRM_TIMEOUT_MS: '0500' },
    { autoMigrate: false, crmTimeoutMs: 500 },
  ],
  [{ PORT: '8080' }, { port: 8080 }],
  [{ PORT: '8080', API_PORT: '' }, { port: 3200 }],
  [{ WEB_ORIGIN: 'HTTP://LocalHost:80/', WEB_PORT: 'unread' }, { webOrigin: 'http://localhost' }],
  [{ WEB_ORIGIN: ' ' }, { webOrigin: 'http://127.0.0.1:5173' }],
  [{ SESSION_MASTER_KEY: ` ${key.replace('=', '')} ` }, { sessionMasterKey: key.replace('=', '') }],
  [{ EMBEDDED_DB_PATH: 'memory://' }, { embeddedDbPath: 'memory://' }],
  [{ EMBEDDED_DB_PATH: ' memory://' }, { embeddedDbPath: join(projectRoot, 'memory:') }],
  [{ META_GRAPH_BASE_URL: 'http://127.0.0.1:9/graph//' }, { metaGraphBaseUrl: 'http://127.0.0.1:9/graph' }],
  [{ WA_WEB_PROXY_URL: 'socks5://me:pw@127.0.0.1:1080' }, { waWebProxyUrl: 'socks5://me:pw@127.0.0.1:1080' }],
  [{ CRM_JWT_SECRET: ' ', JWT_SECRET: 'shared' }, { crmJwtSecret: 'shared' }],
  [{ PRODUCT_IMPORT_ALLOW_PRIVATE_URLS: 'true' }, { allowPrivateProductPages: true }],
  [{ PRODUCT_IMPORT_ALLOW_PRIVATE_URLS: ' TRUE' }, { allowPrivateProductPages: false }],
  [{ WHISPER_SERVER_PORT: '3200' }, { whisperServerPort: 3200 }],
  [{ WHISPER_SERVER_PORT: '70000' }, { whisperServerPort: 3110 }],
])('%j gives %j', (environment, expected) => {
  expect(loadConfig(environment)).toMatchObject(expected);
});

const originOnly = 'WEB_ORIGIN must contain only an HTTP(S) scheme, host, and optional port';
const badPort = 'API_PORT must be an integer between 1 and 65535';
const badKey = 'SESSION_MASTER_KEY must be valid base64 encoding exactly 32 bytes';
test.each<[string, NodeJS.ProcessEnv]>([
  ['NODE_ENV must be one of: development, test, production', { NODE_ENV: 'Production' }],
  ['SEED_DEMO must be either true or false', { SEED_DEMO: 'yes' }],
  ['DATABASE_URL is required when DATABASE_CLIENT=postgres', { DATABASE_CLIENT: 'postgres' }],
  ['SEED_DEMO requires ALLOW_DEMO_PROVIDER=true', { SEED_DEMO: 'true' }],
  ['DATABASE_CLIENT must be mysql in production', { NODE_ENV: 'production' }],
  ['SESSION_MASTER_KEY is required in production', { ...production, SESSION_MASTER_KEY: '' }],
  ['AUTO_MIGRATE must be false in production', { ...production, AUTO_MIGRATE: 'true' }],
  ['WHATSAPP_OFFICIAL_ONLY must be true in production', { ...production, WHATSAPP_OFFICIAL_ONLY: 'false' }],
  [
    'META_GRAPH_BASE_URL must use https://graph.facebook.com in production',
    { ...production, META_GRAPH_BASE_URL: 'https://graph.facebook.com/v23.0' },
  ],
  [badKey, { SESSION_MASTER_KEY: key.replaceAll('+', '-') }],
  [badKey, { SESSION_MASTER_KEY: Buffer.alloc(31).toString('base64') }],
  [badKey, { SESSION_MASTER_KEY: `${key.slice(0, -2)}t=` }],
  ['HOST must not contain whitespace', { HOST: 'a b', API_PORT: '0' }],
  [badPort, { API_PORT: '0' }],
  [badPort, { PORT: '80.5' }],
  ['WEB_PORT must be between 1 and 65535', { WEB_PORT: '65536' }],
  ['WEB_ORIGIN must be a valid HTTP(S) origin', { HOST: '::1' }],
  ['DOCUMENT_TIME_ZONE must name a time zone, such as Asia/Shanghai', { DOCUMENT_TIME_ZONE: 'Shanghai' }],
  [originOnly, { WEB_ORIGIN: 'http://127.0.0.1/app' }],
  [originOnly, { WEB_ORIGIN: 'http://me@127.0.0.1' }],
  [originOnly, { WEB_ORIGIN: 'socks5://127.0.0.1:1080' }],
  ['WA_WEB_PROXY_URL must be a valid HTTP(S) URL', { WA_WEB_PROXY_URL: '127.0.0.1:7890' }],
  ['META_PROXY_URL must use the http, https or socks5 protocol', { META_PROXY_URL: 'socks4://127.0.0.1' }],
  ['CRM_TIMEOUT_MS must be an integer', { CRM_TIMEOUT_MS: '5e2' }],
  ['CRM_TIMEOUT_MS must be between 500 and 60000', { CRM_TIMEOUT_MS: '499' }],
])('"%s" refuses %j', (message, environment) => {
  expect(() => loadConfig(environment)).toThrow(new Error(message));
});

test('.env fills in what the environment leaves out, and nothing else is touched', async () => {
  const root = newDataRoot();
  await writeFile(join(root, '.env'), 'HOST="127.0.0.2"\nAPI_PORT="4000"');
  const program = `
    const { loadConfig } = await import(${JSON.stringify(import.meta.resolve('./config.ts'))});
    const { host, port } = loadConfig();
    console.log(host, port);`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', program], {
    env: { VORN_DATA_ROOT: root, API_PORT: '4001' },
  });
  expect(stdout.trim()).toBe('127.0.0.2 4001');
  expect(await readdir(root)).toEqual(['.env']);
});
