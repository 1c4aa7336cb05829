import { DomainError } from '../domain-error.ts';

const PATH = '/chat/completions';

/**
 * The address to call for a model service, from its origin, its API prefix or the complete address.
 * An address that it returned comes back unchanged.
 */
export function chatCompletionsEndpoint(baseUrl: string): string {
  const url = URL.parse(baseUrl.trim());
  if (!url) throw new DomainError('AI_ENDPOINT_INVALID', 409, '模型地址无效，请检查 Base URL');
  if (!/^https?:$/.test(url.protocol) || url.username || url.password || url.search || url.hash) {
    throw new DomainError(
      'AI_ENDPOINT_INVALID',
      409,
      '模型地址必须为 HTTP(S) 地址，不能含凭据、查询参数或片段',
    );
  }
  // The lookbehind keeps a long row of slashes inside the path from being tried again at each of them.
  const path = url.pathname.replace(/(?<!\/)\/+$/, '');
  return url.origin + (path.endsWith(PATH) ? path : (path || '/v1') + PATH);
}
