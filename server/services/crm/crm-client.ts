import { crmIdentityToken } from '../../security/session-token.ts';

const DEFAULT_LIMIT_MS = 6000;
const SHORTEST_LIMIT_MS = 500;

interface CrmClientOptions {
  baseUrl?: string;
  /** Shared with the CRM, which takes what it signs for a login. */
  jwtSecret?: string | undefined;
  timeoutMs?: number;
  fetch?: typeof fetch;
}

type CrmTransport = Required<CrmClientOptions> & { jwtSecret: string };

interface CrmRequest {
  method?: 'GET' | 'POST';
  query?: Record<string, string | number | null | undefined>;
  /** Of a POST. */
  body?: unknown;
  timeoutMs?: number;
}

/** Whatever goes wrong with the CRM. Callers go on without it and may show the reason. */
export class CrmUnavailableError extends Error {
  override name = 'CrmUnavailableError';
}

/** Reads the team's CRM in the name of one of its users, and changes nothing there. */
export class CrmClient {
  readonly #transport: CrmTransport;

  constructor(options: CrmClientOptions) {
    this.#transport = resolveCrmTransport(options);
  }

  get configured(): boolean {
    return this.unavailableReason === '';
  }

  get unavailableReason(): string {
    return unavailableReason(this.#transport);
  }

  getJson(userId: string, path: string, options: Pick<CrmRequest, 'query' | 'timeoutMs'> = {}) {
    return crmRequestJson(this.#transport, userId, path, options);
  }
}

export function resolveCrmTransport(options: CrmClientOptions): CrmTransport {
  return {
    baseUrl: (options.baseUrl ?? '').trim().replace(/\/+$/, ''),
    jwtSecret: (options.jwtSecret ?? '').trim(),
    timeoutMs: Math.max(options.timeoutMs ?? DEFAULT_LIMIT_MS, SHORTEST_LIMIT_MS),
    fetch: options.fetch ?? fetch,
  };
}

/** The one way to the CRM. Its reasons name status and path, never what it answered or was asked. */
export async function crmRequestJson(
  transport: CrmTransport,
  userId: string,
  path: string,
  { method = 'GET', query = {}, body = {}, timeoutMs = transport.timeoutMs }: CrmRequest = {},
): Promise<unknown> {
  const missing = unavailableReason(transport);
  if (missing) throw new CrmUnavailableError(missing);
  const headers = {
    authorization: `Bearer ${crmIdentityToken(transport.jwtSecret, userId)}`,
    accept: 'application/json',
  };
  const content =
    method === 'POST'
      ? { headers: { ...headers, 'content-type': 'application/json' }, body: JSON.stringify(body) }
      : { headers };
  let answer: string;
  try {
    const response = await transport.fetch(addressOf(transport.baseUrl, path, query), {
      method,
      ...content,
      signal: AbortSignal.timeout(Math.max(timeoutMs, SHORTEST_LIMIT_MS)),
    });
    if (!response.ok) {
      await response.body?.cancel();
      throw new CrmUnavailableError(`CRM 返回 HTTP ${response.status}（${path}）`);
    }
    answer = await response.text();
  } catch (error) {
    if (error instanceof CrmUnavailableError) throw error;
    const reason = error instanceof Error ? error.message : String(error);
    throw new CrmUnavailableError(`CRM 请求失败（${path}）：${reason}`);
  }
  try {
    return JSON.parse(answer);
  } catch {
    throw new CrmUnavailableError(`CRM 返回的不是 JSON（${path}）`);
  }
}

/** "+" and every digit, however a number is written; nothing without digits. */
export function normalizePhone(value: unknown): string {
  const digits = String(value ?? '').replace(/\D/g, '');
  return digits && `+${digits}`;
}

function unavailableReason({ jwtSecret, baseUrl }: CrmTransport): string {
  if (!jwtSecret) return 'CRM 签名密钥未配置（CRM_JWT_SECRET）';
  return baseUrl ? '' : 'CRM 地址未配置（CRM_BASE_URL）';
}

function addressOf(baseUrl: string, path: string, query: NonNullable<CrmRequest['query']>): URL {
  const address = new URL(`${baseUrl}${path.startsWith('/') ? '' : '/'}${path}`);
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined && value !== null && value !== '') address.searchParams.set(name, String(value));
  }
  return address;
}
