import { join, resolve } from 'node:path';
import { calendarDay } from '../shared/calendar-day.ts';
import { readEnvFile } from '../tools/files/env-file.ts';
import { projectRoot } from '../tools/runtime/roots.ts';
import { GRAPH_API_URL } from './network/meta-addresses.ts';

mergeEnvFile();

export type AppConfig = ReturnType<typeof loadConfig>;

/** Every setting of the server. A wrong one ends the start with its message; none is repaired or guessed. */
export function loadConfig(environment: NodeJS.ProcessEnv = process.env) {
  const text = (name: string) => environment[name]?.trim() || undefined;
  const folder = (name: string, fallback: string) => resolve(projectRoot, text(name) ?? fallback);
  const boolean = (name: string, fallback: boolean) => parseBoolean(name, environment[name], fallback);
  const integer = (name: string, fallback: number, minimum: number, maximum: number) =>
    parseInteger(name, environment[name], fallback, minimum, maximum);
  const choice = <Value extends string>(name: string, values: readonly [Value, ...Value[]]) =>
    parseEnum(name, environment[name], values, values[0]);

  const nodeEnv = choice('NODE_ENV', ['development', 'test', 'production']);
  const isProduction = nodeEnv === 'production';
  const isTest = nodeEnv === 'test';
  /** A service of the outside world. Tests reach none but those that they name. */
  const service = (name: string, usual: string) =>
    parseBaseUrl(name, environment[name]) ?? (isTest ? 'http://127.0.0.1:9' : usual);
  const core = {
    nodeEnv,
    databaseClient: choice('DATABASE_CLIENT', ['embedded', 'postgres', 'mysql']),
    databaseUrl: text('DATABASE_URL'),
    /** Without it, the key file of the data root is used. */
    sessionMasterKey: parseSessionMasterKey(environment.SESSION_MASTER_KEY),
    seedDemo: boolean('SEED_DEMO', false),
    enableDemoProvider: boolean('ALLOW_DEMO_PROVIDER', false),
    autoMigrate: boolean('AUTO_MIGRATE', !isProduction),
    /** Switches the WhatsApp Web channel off. */
    officialOnly: boolean('WHATSAPP_OFFICIAL_ONLY', isProduction),
    metaGraphBaseUrl: parseBaseUrl('META_GRAPH_BASE_URL', environment.META_GRAPH_BASE_URL),
  };
  refuseContradictions(core);

  const host = parseHost(environment.HOST);
  return {
    ...core,
    host,
    port: parsePort(environment.API_PORT ?? environment.PORT),
    webOrigin: parseWebOrigin(
      environment.WEB_ORIGIN || `http://${host}:${integer('WEB_PORT', 5290, 1, 65_535)}`,
    ),
    allowPrivateAiEndpoints: boolean('ALLOW_PRIVATE_AI_ENDPOINTS', false),

    /** The proxies of owners who saved no setting of their own. */
    waWebProxyUrl: parseProxyUrl('WA_WEB_PROXY_URL', environment.WA_WEB_PROXY_URL),
    metaProxyUrl: parseProxyUrl('META_PROXY_URL', environment.META_PROXY_URL),
    networkProxySettingsPath: isTest ? undefined : join(projectRoot, '.data/config/network-proxy.json'),

    waWebConnectTimeoutMs: integer('WA_WEB_CONNECT_TIMEOUT_MS', 60_000, 10_000, 300_000),
    waWebProxyConnectTimeoutMs: integer('WA_WEB_PROXY_CONNECT_TIMEOUT_MS', 90_000, 60_000, 300_000),
    waWebDefaultQueryTimeoutMs: integer('WA_WEB_QUERY_TIMEOUT_MS', 60_000, 10_000, 300_000),
    waWebKeepAliveIntervalMs: integer('WA_WEB_KEEP_ALIVE_INTERVAL_MS', 25_000, 5000, 60_000),
    waWebRetryRequestDelayMs: integer('WA_WEB_RETRY_REQUEST_DELAY_MS', 1500, 500, 10_000),
    waWebQrTimeoutMs: integer('WA_WEB_QR_TIMEOUT_MS', 60_000, 20_000, 90_000),

    embeddedDbPath:
      environment.EMBEDDED_DB_PATH === 'memory://'
        ? 'memory://'
        : folder('EMBEDDED_DB_PATH', '.data/whatsapp/pgdata'),
    mediaStoragePath: folder('MEDIA_STORAGE_PATH', '.data/whatsapp/media'),
    avatarStoragePath: folder('AVATAR_STORAGE_PATH', '.data/avatars'),
    workbenchImportsPath: folder('WORKBENCH_IMPORTS_PATH', '.data/imports'),
    /** Opens the owner's network, so nothing but this very word does. */
    allowPrivateProductPages: environment.PRODUCT_IMPORT_ALLOW_PRIVATE_URLS === 'true',
    /** Where the day of a document begins. */
    documentTimeZone: parseTimeZone('DOCUMENT_TIME_ZONE', text('DOCUMENT_TIME_ZONE') ?? 'Asia/Shanghai'),

    /** Map and tariff service, for owners who saved no key of their own. */
    sourceKeys: { amap: text('AMAP_KEY') ?? '', hsciq: text('HSCIQ_API_KEY') ?? '' },
    sourceUrls: {
      amap: service('AMAP_BASE_URL', 'https://restapi.amap.com'),
      hsciq: service('HSCIQ_BASE_URL', 'https://api.hsciq.com'),
    },
    exchangeRateUrl: service('EXCHANGE_RATE_URL', 'https://api.frankfurter.app'),
    exchangeRateBackupUrl: service('EXCHANGE_RATE_BACKUP_URL', 'https://open.er-api.com'),

    crmJwtSecret: text('CRM_JWT_SECRET') ?? text('JWT_SECRET'),
    crmBaseUrl: (text('CRM_BASE_URL') ?? 'http://127.0.0.1:4188').replace(/\/+$/, ''),
    crmTimeoutMs: integer('CRM_TIMEOUT_MS', 6000, 500, 60_000),

    cliBinary: text('VELMORA_ZERUDEROR_BIN'),
    cliTimeoutSeconds: integer('VELMORA_CLI_TIMEOUT_SECONDS', 90, 5, 600),
    /** The coding agent works where the server was started. */
    cliWorkspacePath: resolve(text('VELMORA_CLI_WORKSPACE') ?? '.data/cli-workspace'),
    cliSkillsDirs: text('VELMORA_SKILLS_DIRS'),
    cliWarm: boolean('VELMORA_CLI_WARM', !isTest),
    autoChatCache: boolean('AUTO_CHAT_CACHE', !isTest),

    /** The speech server that writes down calls, for machines where it is not in a usual place. */
    whisperServerBin: text('WHISPER_SERVER_BIN'),
    whisperModelPath: text('WHISPER_MODEL_PATH'),
    whisperServerPort: speechPort(environment.WHISPER_SERVER_PORT),
    whisperLanguage: text('WHISPER_LANGUAGE') ?? 'auto',
  };
}

/** The file at the data root fills in what the environment leaves out. Where the data lies is settled by then. */
function mergeEnvFile(): void {
  const { VORN_DATA_ROOT: _, ...values } = readEnvFile(join(projectRoot, '.env'));
  for (const [name, value] of Object.entries(values)) process.env[name] ??= value;
}

function refuseContradictions(core: {
  nodeEnv: string;
  databaseClient: string;
  databaseUrl: string | undefined;
  sessionMasterKey: string | undefined;
  seedDemo: boolean;
  enableDemoProvider: boolean;
  autoMigrate: boolean;
  officialOnly: boolean;
  metaGraphBaseUrl: string | undefined;
}): void {
  const { databaseClient, metaGraphBaseUrl = GRAPH_API_URL } = core;
  if (databaseClient !== 'embedded' && !core.databaseUrl) {
    throw new Error(`DATABASE_URL is required when DATABASE_CLIENT=${databaseClient}`);
  }
  if (core.seedDemo && !core.enableDemoProvider) {
    throw new Error('SEED_DEMO requires ALLOW_DEMO_PROVIDER=true');
  }
  if (core.nodeEnv !== 'production') return;
  const rules: [boolean, string][] = [
    [databaseClient === 'mysql', 'DATABASE_CLIENT must be mysql'],
    [core.sessionMasterKey !== undefined, 'SESSION_MASTER_KEY is required'],
    [!core.seedDemo, 'SEED_DEMO must be false'],
    [!core.enableDemoProvider, 'ALLOW_DEMO_PROVIDER must be false'],
    [!core.autoMigrate, 'AUTO_MIGRATE must be false'],
    [core.officialOnly, 'WHATSAPP_OFFICIAL_ONLY must be true'],
    [metaGraphBaseUrl === GRAPH_API_URL, `META_GRAPH_BASE_URL must use ${GRAPH_API_URL}`],
  ];
  const broken = rules.find(([isKept]) => !isKept);
  if (broken) throw new Error(`${broken[1]} in production`);
}

function parseEnum<Value extends string>(
  name: string,
  value: string | undefined,
  values: readonly Value[],
  fallback: Value,
): Value {
  const text = value?.trim() || fallback;
  const chosen = values.find((candidate) => candidate === text);
  if (chosen === undefined) throw new Error(`${name} must be one of: ${values.join(', ')}`);
  return chosen;
}

export function parseBoolean(name: string, value: string | undefined, fallback: boolean): boolean {
  const text = value?.trim().toLowerCase() || String(fallback);
  if (text !== 'true' && text !== 'false') throw new Error(`${name} must be either true or false`);
  return text === 'true';
}

export function parseInteger(
  name: string,
  value: string | undefined,
  fallback: number,
  minimum: number,
  maximum: number,
): number {
  const text = value?.trim() || String(fallback);
  if (!/^-?\d+$/.test(text)) throw new Error(`${name} must be an integer`);
  const number = Number(text);
  if (number < minimum || number > maximum) {
    throw new Error(`${name} must be between ${minimum} and ${maximum}`);
  }
  return number;
}

export function parsePort(value: string | undefined): number {
  const text = value?.trim() || '3200';
  const port = /^\d+$/.test(text) ? Number(text) : 0;
  if (port < 1 || port > 65_535) throw new Error('API_PORT must be an integer between 1 and 65535');
  return port;
}

/** Calls are a sideline: a wrong port of theirs must not keep the chats from starting. */
function speechPort(value = ''): number {
  const port = /^\s*\d+\s*$/.test(value) ? Number(value) : 0;
  return port >= 1 && port <= 65_535 ? port : 3110;
}

function parseTimeZone(name: string, zone: string): string {
  try {
    calendarDay(new Date(), zone);
    return zone;
  } catch {
    throw new Error(`${name} must name a time zone, such as Asia/Shanghai`);
  }
}

function parseHost(value: string | undefined): string {
  const host = value?.trim() || '127.0.0.1';
  if (/\s/.test(host)) throw new Error('HOST must not contain whitespace');
  return host;
}

export function parseWebOrigin(value: string | undefined): string {
  const url = URL.parse(value?.trim() || 'http://127.0.0.1:5173');
  if (!url) throw new Error('WEB_ORIGIN must be a valid HTTP(S) origin');
  if (!isHttp(url) || url.href !== `${url.origin}/`) {
    throw new Error('WEB_ORIGIN must contain only an HTTP(S) scheme, host, and optional port');
  }
  return url.origin;
}

function parseSessionMasterKey(value: string | undefined): string | undefined {
  const text = value?.trim();
  if (!text) return undefined;
  const key = Buffer.from(text, 'base64');
  // Decoding skips what isn't base64; only the way back shows it.
  const isExact = key.toString('base64').replace(/=+$/, '') === text.replace(/={1,2}$/, '');
  if (key.length !== 32 || !isExact) {
    throw new Error('SESSION_MASTER_KEY must be valid base64 encoding exactly 32 bytes');
  }
  return text;
}

function parseBaseUrl(name: string, value: string | undefined): string | undefined {
  const text = value?.trim();
  if (!text) return undefined;
  const url = URL.parse(text);
  if (!url) throw new Error(`${name} must be a valid HTTP(S) URL`);
  if (!isHttp(url) || url.username || url.password || /[?#]/.test(url.href)) {
    throw new Error(`${name} must be a valid HTTP(S) URL without credentials, query, or fragment`);
  }
  return url.href.replace(/\/+$/, '');
}

export function parseProxyUrl(name: string, value: string | undefined): string | undefined {
  const text = value?.trim();
  if (!text) return undefined;
  const url = URL.parse(text);
  if (!url) throw new Error(`${name} must be a valid HTTP(S) URL`);
  if (!isHttp(url) && url.protocol !== 'socks5:') {
    throw new Error(`${name} must use the http, https or socks5 protocol`);
  }
  return url.href;
}

function isHttp(url: URL): boolean {
  return url.protocol === 'http:' || url.protocol === 'https:';
}
