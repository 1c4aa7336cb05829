/**
 * What a host, such as the desktop app that brings the agent along, sets for its own session: with it the agent would talk
 * to that host, use its expired login, or wait for ever without a word.
 */
const STRIPPED_ENVIRONMENT_KEYS = [
  'NODE_OPTIONS',
  'CODEBUDDY_CONFIG_DIR',
  'ZERUDEROR_PAC_RPC_SOCKET',
  'ZERUDEROR_PAC_RPC_TOKEN',
  'CODEBUDDY_IDE_PORT',
  'CODEBUDDY_SERVICE_PROXY_URL',
  'CODEBUDDY_MCP_CONFIG',
  'CODEBUDDY_SESSION_ID',
  'CODEBUDDY_TOOL_CALL_ID',
  'CODEBUDDY_CONVERSATION_REQUEST_ID',
  'CODEBUDDY_CONVERSATION_MESSAGE_ID',
  'CODEBUDDY_ROOT_REQUEST_ID',
  'CLAUDE_SESSION_ID',
  'SERVER__HOST',
  'SERVER__PORT',
  'CODEBUDDY_HOST',
  'CODEBUDDY_GATEWAY_AUTH',
  'CODEBUDDY_GATEWAY_PASSWORD',
  'CODEBUDDY_API_KEY_HELPER_DISABLED',
  'CODEBUDDY_INTERNET_ENVIRONMENT',
  'ELECTRON_RUN_AS_NODE',
  'CODEBUDDY_FORCE_HEADLESS_BUNDLE',
  'CODEBUDDY_FORCE_LITE_WB_BUNDLE',
  'CODEBUDDY_ARTIFACTS',
  'BASH_ENV',
  'TRACEPARENT',
  'BAGGAGE',
  'CODEBUDDY_CURRENT_MODEL_ID',
];

/** Hosts add variables of these families with every version. */
const STRIPPED_ENVIRONMENT_PREFIXES = ['CODEBUDDY_', 'ZERUDEROR_', 'SERVER__', 'CLAUDE_', 'CLIENT_INFO_'];

/** The agent reads what strangers write, and no foreign program needs our secrets. */
const SERVER_SECRET_KEYS = [
  'SESSION_MASTER_KEY',
  'WHATSAPP_LOCAL_TOKEN',
  'CRM_JWT_SECRET',
  'JWT_SECRET',
  'DATABASE_URL',
  'SOURCE_DATABASE_URL',
  'AMAP_KEY',
  'HSCIQ_API_KEY',
  'WA_WEB_PROXY_URL',
  'META_PROXY_URL',
];

const LOCAL_PROXY_KEYS = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'http_proxy', 'https_proxy', 'all_proxy'];
/** The port of a desktop's proxy changes with every start, and a dead one fails without a useful error. */
const LOCAL_PROXY = /^https?:\/\/(127\.0\.0\.1|localhost|\[::1\])([:/]|$)/i;

/** The server's own environment, or the given one, as a foreign program may see it. */
export function withoutServerSecrets(source: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return without(source, (name) => SERVER_SECRET_KEYS.includes(name));
}

/** The environment of the coding agent. */
export function cliProcessEnvironment(source: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const environment = without(
    withoutServerSecrets(source),
    (name, value) =>
      STRIPPED_ENVIRONMENT_KEYS.includes(name) ||
      STRIPPED_ENVIRONMENT_PREFIXES.some((prefix) => name.startsWith(prefix)) ||
      (LOCAL_PROXY_KEYS.includes(name) && LOCAL_PROXY.test(value)),
  );
  return { ...environment, NO_COLOR: '1', FORCE_COLOR: '0', NO_PROXY: '*', no_proxy: '*' };
}

function without(
  source: NodeJS.ProcessEnv,
  isUnwanted: (name: string, value: string) => boolean,
): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(source).filter(([name, value = '']) => !isUnwanted(name, value)));
}
