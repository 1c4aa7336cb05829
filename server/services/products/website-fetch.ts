import { lookup } from 'node:dns/promises';
import { isIP, type LookupFunction } from 'node:net';
import { Agent, fetch, type Response } from 'undici';
import { DomainError } from '../../../shared/domain-error.ts';
import { readBytes } from '../../network/read-body.ts';

const LIMIT_MS = 15_000;
const MAX_REQUESTS = 5;
const MAX_PAGE = 3 * 1024 * 1024;
const BLOCKED = [401, 403, 429, 503];
const REDIRECTS = [301, 302, 303, 307, 308];

export interface WebPage {
  html: string;
  /** Where it was found in the end. */
  url: string;
}

/**
 * Fetches a product page. Every address on the way is looked up and checked with `mayReach`, and the connection goes to
 * just that address: a name that means another one a moment later leads nowhere else.
 */
export async function fetchProductWebsite(
  address: string,
  mayReach: (address: string) => boolean,
): Promise<WebPage> {
  const limit = AbortSignal.timeout(LIMIT_MS);
  try {
    return await follow(address, mayReach, limit);
  } catch (error) {
    if (error instanceof DomainError) throw error;
    if (limit.aborted) throw websiteTimeout();
    throw unreachable('打不开该网页，请检查网址、网络或网站证书');
  }
}

export function websiteTimeout(): DomainError {
  return new DomainError('WEBSITE_TIMEOUT', 504, '官网抓取超时（15 秒），请稍后重试或改用文档导入');
}

async function follow(
  address: string,
  mayReach: (address: string) => boolean,
  limit: AbortSignal,
): Promise<WebPage> {
  let url = URL.parse(address);
  if (!url) throw invalid('网址格式无效');
  for (let requests = 1; ; requests++) {
    const connection = await vettedConnection(url, mayReach, limit);
    try {
      const response = await fetch(url, {
        dispatcher: connection,
        redirect: 'manual',
        headers: {
          accept: 'text/html,application/xhtml+xml',
          'user-agent': 'VornConnect/1.0 ProductPreview',
        },
        signal: limit,
      });
      if (!REDIRECTS.includes(response.status)) return { html: await pageText(response), url: url.href };
      const location = response.headers.get('location');
      url = location === null ? null : URL.parse(location, url.href);
      if (!url || requests === MAX_REQUESTS) {
        throw new DomainError('WEBSITE_REDIRECT', 422, '官网跳转过多或跳转地址无效');
      }
    } finally {
      await connection.destroy();
    }
  }
}

async function vettedConnection(
  url: URL,
  mayReach: (address: string) => boolean,
  limit: AbortSignal,
): Promise<Agent> {
  if (!['http:', 'https:'].includes(url.protocol) || url.username || url.password) {
    throw invalid('请使用不含账号密码的 HTTP(S) 产品网址');
  }
  const host = url.hostname.replace(/^\[|\]$/g, '');
  const addresses = isIP(host)
    ? [{ address: host, family: isIP(host) }]
    : await Promise.race([lookup(host, { all: true }), failure(limit)]);
  const [first] = addresses;
  if (!first || !addresses.every(({ address }) => mayReach(address))) {
    const message = '官网抓取仅允许公开互联网地址，不能访问内网或本机服务';
    throw new DomainError('WEBSITE_PRIVATE', 400, message);
  }
  const answer: LookupFunction = (_name, { all }, callback) => {
    if (all) callback(null, addresses);
    else callback(null, first.address, first.family);
  };
  return new Agent({ connect: { lookup: answer } });
}

function failure(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    if (signal.aborted) reject(signal.reason);
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
}

async function pageText(response: Response): Promise<string> {
  const { status, headers } = response;
  if (BLOCKED.includes(status)) {
    throw new DomainError('WEBSITE_BLOCKED', 422, '网站拒绝访问或触发反爬，请改用文档导入或手动填写');
  }
  if (!response.ok) throw unreachable(`打不开该网页（HTTP ${status}），请检查网址`);
  const type = headers.get('content-type') ?? '';
  if (!/html/i.test(type)) {
    throw new DomainError('WEBSITE_NOT_PRODUCT', 422, '该地址不是 HTML 产品页，请使用文档导入');
  }
  const tooLarge = new DomainError('WEBSITE_TOO_LARGE', 422, '网页超过 3 MB，请改用产品详情页或文档导入');
  const bytes = await readBytes(response, MAX_PAGE, tooLarge);
  // Many Chinese sites name their encoding in the page only.
  const start = bytes.subarray(0, 2048).toString('latin1');
  return decoderFor(charsetIn(type) ?? charsetIn(start.match(/<meta[^>]+charset=[^>]+/i)?.[0])).decode(bytes);
}

function charsetIn(text = ''): string | undefined {
  return /charset\s*=\s*["']?([\w-]+)/i.exec(text)?.[1];
}

function decoderFor(charset: string | undefined) {
  try {
    return new TextDecoder(charset);
  } catch {
    return new TextDecoder();
  }
}

function invalid(message: string): DomainError {
  return new DomainError('WEBSITE_INVALID', 400, message);
}

function unreachable(message: string): DomainError {
  return new DomainError('WEBSITE_UNREACHABLE', 422, message);
}
