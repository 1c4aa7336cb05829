import { setTimeout as delay } from 'node:timers/promises';

const LOOK_UP_LIMIT_MS = 2000;

const schemes: Record<string, string> = {
  PROXY: 'http',
  HTTP: 'http',
  HTTPS: 'https',
  SOCKS: 'socks5',
  SOCKS5: 'socks5',
};

/** The proxies that the API server uses while the owner has saved none: what is set already, else the system's. */
export async function desktopProxyDefaults(
  resolveProxy: (url: string) => Promise<string>,
  environment: NodeJS.ProcessEnv,
  limitMs = LOOK_UP_LIMIT_MS,
): Promise<{ WA_WEB_PROXY_URL: string; META_PROXY_URL: string }> {
  async function proxyFor(url: string, given = ''): Promise<string> {
    if (given.trim()) return given;
    const silence = delay(limitMs, 'DIRECT', { ref: false });
    return proxyUrlFromRule(await Promise.race([resolveProxy(url), silence]).catch(() => 'DIRECT'));
  }
  const [whatsapp, meta] = await Promise.all([
    proxyFor('https://web.whatsapp.com', environment.WA_WEB_PROXY_URL),
    proxyFor('https://graph.facebook.com', environment.META_PROXY_URL),
  ]);
  return { WA_WEB_PROXY_URL: whatsapp, META_PROXY_URL: meta };
}

/** The first proxy of a rule such as "PROXY 127.0.0.1:7890; DIRECT", or nothing for a direct way. */
export function proxyUrlFromRule(rule: string): string {
  for (const entry of rule.split(';')) {
    const [kind = '', address = ''] = entry.trim().split(/\s+/);
    if (kind === 'DIRECT') return '';
    const url = URL.parse(`${schemes[kind]}://${address}`);
    // The parsed address no longer tells a port that is the scheme's own.
    const hasPort = /:\d+$/.test(address);
    if (schemes[kind] && url?.hostname && hasPort && !url.username && !url.password) {
      return url.href.replace(/\/$/, '');
    }
  }
  return '';
}

/** The proxy that a terminal names for its programs, or nothing. Most of them take it without its scheme, too. */
export function terminalProxy(environment: NodeJS.ProcessEnv): string {
  const { HTTPS_PROXY, https_proxy, ALL_PROXY, all_proxy } = environment;
  const named = (HTTPS_PROXY || https_proxy || ALL_PROXY || all_proxy || '').trim();
  // The names behind a SOCKS proxy are always looked up there, which "socks5h" asks for.
  const url = URL.parse(
    named.includes('://') ? named.replace(/^socks(5h?)?:/i, 'socks5:') : `http://${named}`,
  );
  if (!url?.hostname || !/^(https?|socks5):$/.test(url.protocol)) return '';
  const { protocol, username, password, host } = url;
  const login = username && `${username}:${password}@`;
  return `${protocol}//${login}${host}`;
}
