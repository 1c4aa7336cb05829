const webhookRoot = '/api/webhooks/meta/';

/** The address that Meta is to call, or nothing when it could not be reached from outside. */
export function publicWebhookUrl(path: string, base: string): string | undefined {
  const url = URL.parse(base.trim());
  if (!url || !isPublicBase(url)) return undefined;
  if (!path.startsWith(webhookRoot) || path.includes('..') || /[?#\\]/.test(path)) return undefined;
  // Not resolved like a link: behind two slashes that would name another host.
  url.pathname = url.pathname.replace(/\/+$/, '') + path;
  return url.href;
}

/** Whether addresses can be built on the base at all. */
export function isPublicWebhookBase(base: string): boolean {
  return publicWebhookUrl(`${webhookRoot}check`, base) !== undefined;
}

function isPublicBase(url: URL): boolean {
  const host = url.hostname.replace(/\.$/, '');
  return (
    url.protocol === 'https:' &&
    !url.username &&
    !url.password &&
    // "https://example.com?" has an empty query, which would still end up before the path.
    !/[?#]/.test(url.href) &&
    host.includes('.') &&
    !host.includes(':') &&
    !/\.(localhost|local|internal|lan)$/.test(host) &&
    !isPrivateIpv4(host)
  );
}

function isPrivateIpv4(host: string): boolean {
  const [first = 0, second = 0, third, fourth] = host.split('.').map(Number);
  if (![first, second, third, fourth].every(Number.isInteger)) return false;
  return (
    [0, 10, 127].includes(first) ||
    first >= 224 ||
    (first === 169 && second === 254) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 100 && second >= 64 && second <= 127) ||
    (first === 198 && (second === 18 || second === 19))
  );
}
