import type { Dispatcher } from 'undici';
import { z } from 'zod';
import { DomainError } from '../../shared/domain-error.ts';
import type {
  NetworkMode,
  NetworkRoute,
  NetworkSource,
  NetworkStatus,
  NetworkTarget,
  NetworkTestResult,
} from '../../shared/network/network-status.ts';
import { OwnerJsonFile } from '../../tools/files/owner-json-file.ts';
import type { EncryptionService } from '../security/encryption.ts';
import { testConnection } from './connection-test.ts';
import { GRAPH_API_URL, META_PROXIED_HOST_SUFFIXES } from './meta-addresses.ts';
import { createProxyAgents, type ProxyAgents } from './proxy-agents.ts';

interface NetworkProxyNeeds {
  /** Without a path the settings live in memory only. */
  path: string | undefined;
  encryption: EncryptionService;
  /** The proxies of owners who saved no setting of their own. */
  config: { waWebProxyUrl: string | undefined; metaProxyUrl: string | undefined };
  now: () => number;
  testUrls?: Record<NetworkTarget, string>;
  testLimitMs?: number;
}

const entrySchema = z.object({
  /** Empty for a direct connection. */
  proxyUrl: z.string().transform(validateNetworkProxy),
  /** The address's user name and password, sealed. */
  credentials: z.string().exactOptional(),
  updatedAt: z.string(),
});
type Entry = z.infer<typeof entrySchema>;

/** Where a route comes from, for the log and the diagnostics page. */
export const networkSourceLabels: Record<NetworkSource, string> = {
  settings: '设置',
  environment: '环境变量',
  direct: '直连',
};

const officialTestUrls = { whatsapp: 'https://web.whatsapp.com/', meta: GRAPH_API_URL };

/** Which way each owner's accounts take to WhatsApp and Meta. Requests to anyone else never go through these proxies. */
export class NetworkProxyService {
  readonly #needs: NetworkProxyNeeds;
  readonly #file: OwnerJsonFile<Entry>;
  readonly #agents = new Map<string, ProxyAgents>();

  constructor(needs: NetworkProxyNeeds) {
    this.#needs = needs;
    this.#file = new OwnerJsonFile({
      path: needs.path,
      parse: (value) => {
        const entry = entrySchema.parse(value);
        // Older files hold the password in the address.
        return { ...entry, ...this.#sealed(entry.proxyUrl) };
      },
      unreadable: '网络代理配置无法读取，请检查 .data/config/network-proxy.json 的格式和权限',
      unwritable: () =>
        new DomainError('NETWORK_SETTINGS_WRITE_FAILED', 503, '无法保存代理配置，请检查数据目录权限'),
    });
  }

  load(): Promise<void> {
    return this.#file.load();
  }

  /** The proxy that is used, with its login; an empty `url` is a direct connection. */
  resolve(owner: string, target: NetworkTarget): { url: string; source: NetworkSource } {
    const saved = this.#saved(owner);
    return saved === undefined ? this.#automatic(target) : { url: saved, source: 'settings' };
  }

  status(owner: string): NetworkStatus {
    const saved = this.#saved(owner);
    const route = (target: NetworkTarget): NetworkRoute => {
      const { url, source } = this.resolve(owner, target);
      return { address: proxyAddress(url), source };
    };
    return {
      configured: saved !== undefined,
      mode: saved === undefined ? 'automatic' : saved ? 'manual' : 'direct',
      proxyUrl: saved ?? '',
      configFile: this.#needs.path ?? '内存配置',
      whatsapp: route('whatsapp'),
      meta: route('meta'),
    };
  }

  /** Without a mode, the address decides: an empty one means a direct connection. */
  async save(owner: string, value: string, mode?: NetworkMode): Promise<NetworkStatus> {
    const proxyUrl = mode === 'direct' || mode === 'automatic' ? '' : validateNetworkProxy(value);
    if (mode === 'manual' && !proxyUrl) {
      throw new DomainError('INVALID_NETWORK_PROXY', 422, '请填写手动代理地址');
    }
    const updatedAt = new Date(this.#needs.now()).toISOString();
    await this.#file.change(owner, () =>
      mode === 'automatic' ? undefined : { ...this.#sealed(proxyUrl), updatedAt },
    );
    return this.status(owner);
  }

  /** The same agents for the same proxy; none for a direct connection. */
  forUrl(url: string): ProxyAgents | undefined {
    if (!url) return undefined;
    const agents = this.#agents.get(url) ?? createProxyAgents(url);
    this.#agents.set(url, agents);
    return agents;
  }

  forOwner(owner: string, target: NetworkTarget): ProxyAgents | undefined {
    return this.forUrl(this.resolve(owner, target).url);
  }

  /** What a request to Meta adds to its options. */
  metaInit(owner: string, url: string): { dispatcher?: Dispatcher } {
    const agents = isProxiedHost(url) ? this.forOwner(owner, 'meta') : undefined;
    return agents ? { dispatcher: agents.dispatcher } : {};
  }

  /** Tries what the page shows, saved or not. */
  async test(
    owner: string,
    input: {
      proxyUrl?: string | undefined;
      mode?: NetworkMode | undefined;
      target?: 'whatsapp' | 'all' | undefined;
    },
  ): Promise<{ results: NetworkTestResult[] }> {
    const { testUrls = officialTestUrls, testLimitMs = 8000 } = this.#needs;
    const proxyFor = (target: NetworkTarget): string => {
      if (input.mode === 'automatic') return this.#automatic(target).url;
      if (input.mode === 'direct') return '';
      if (input.proxyUrl !== undefined) return validateNetworkProxy(input.proxyUrl);
      return this.resolve(owner, target).url;
    };
    const targets: NetworkTarget[] = input.target === 'whatsapp' ? ['whatsapp'] : ['whatsapp', 'meta'];
    const results: NetworkTestResult[] = [];
    for (const target of targets) {
      const dispatcher = this.forUrl(proxyFor(target))?.dispatcher;
      results.push(await testConnection({ target, url: testUrls[target], dispatcher, limitMs: testLimitMs }));
    }
    return { results };
  }

  async close(): Promise<void> {
    const agents = [...this.#agents.values()];
    this.#agents.clear();
    for (const { agent } of agents) agent.destroy();
    await Promise.all(agents.map(({ dispatcher }) => dispatcher.destroy()));
  }

  #automatic(target: NetworkTarget): { url: string; source: NetworkSource } {
    const { waWebProxyUrl, metaProxyUrl } = this.#needs.config;
    const url = target === 'whatsapp' ? waWebProxyUrl : metaProxyUrl;
    return url ? { url, source: 'environment' } : { url: '', source: 'direct' };
  }

  #saved(owner: string): string | undefined {
    const entry = this.#file.read(owner);
    if (!entry?.credentials) return entry?.proxyUrl;
    try {
      const login = this.#needs.encryption.decrypt(entry.credentials);
      return entry.proxyUrl.replace('//', () => `//${login}@`);
    } catch {
      // Sealed with a key that is gone: the proxy asks for the login, and the user enters it again.
      return entry.proxyUrl;
    }
  }

  #sealed(proxyUrl: string): { proxyUrl: string; credentials?: string } {
    const [, scheme, login, host] = /^(.+?\/\/)(.*)@(.*)$/.exec(proxyUrl) ?? [];
    if (!login) return { proxyUrl };
    return { proxyUrl: `${scheme}${host}`, credentials: this.#needs.encryption.encrypt(login) };
  }
}

/** The address in its one form, empty for none. Refuses what is no address of a proxy. */
export function validateNetworkProxy(value: string): string {
  const text = value.trim();
  if (!text) return '';
  const url = URL.parse(text);
  const isProxy =
    url !== null &&
    ['http:', 'https:', 'socks5:'].includes(url.protocol) &&
    url.host !== '' &&
    ['', '/'].includes(url.pathname) &&
    !/[?#]/.test(url.href);
  if (!isProxy) {
    const hint = '代理地址格式无效，请填写 http://、https:// 或 socks5://主机:端口';
    throw new DomainError('INVALID_NETWORK_PROXY', 422, hint);
  }
  return url.href;
}

/** A proxy as people and logs may see it: without its login. */
export function proxyAddress(value: string): string {
  if (!value) return '直连';
  const { protocol, host } = new URL(value);
  return `${protocol}//${host}`;
}

export function isProxiedHost(
  rawUrl: string,
  suffixes: readonly string[] = META_PROXIED_HOST_SUFFIXES,
): boolean {
  const host = URL.parse(rawUrl)?.hostname.toLowerCase() ?? '';
  return suffixes
    .map((suffix) => suffix.trim().toLowerCase().replace(/^\./, ''))
    .some((suffix) => suffix !== '' && (host === suffix || host.endsWith(`.${suffix}`)));
}
