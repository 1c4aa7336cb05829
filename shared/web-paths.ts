/** The page and everything it asks for live under this path. The API server itself knows its paths without it. */
export const webBasePath = '/quendral';

/** Where the API server accepts real-time connections; the page connects to it under `webBasePath`. */
export const realtimePath = '/socket.io';

/** The target of a request (path and query) as the API server knows it. */
export function withoutWebBase(target: string): string {
  if (!target.startsWith(webBasePath)) return target;
  const rest = target.slice(webBasePath.length);
  if (rest === '' || rest.startsWith('?')) return `/${rest}`;
  return rest.startsWith('/') ? rest : target;
}
