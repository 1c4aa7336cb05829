import {
  Agent,
  createServer,
  type IncomingMessage,
  request as openRequest,
  type ServerResponse,
} from 'node:http';
import { connect, type Socket } from 'node:net';
import { type Duplex, pipeline } from 'node:stream';
import express from 'express';
import type { RefusalCode } from '../shared/refusal-code.ts';
import { SERVER_STARTING, START_DELAYED } from '../shared/runtime/start-delay.ts';
import { realtimePath, withoutWebBase } from '../shared/web-paths.ts';
import { listenWithFallback } from '../tools/runtime/listen-with-fallback.ts';

const HOST = '127.0.0.1';
/** On every response. Those of the API server are written together with its others: each one set before costs more. */
const ownHeaders = new Map([
  ['x-content-type-options', 'nosniff'],
  // In the frame of a foreign page our own would work as ever, and unseen take the clicks meant for the other.
  ['x-frame-options', 'SAMEORIGIN'],
]);

/** Headers that speak of one connection only. Those that frame a body stay: it is passed on as it comes. */
const connectionHeaders = [
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'proxy-connection',
  'te',
  'trailer',
  'upgrade',
];
const notFromPage = new Set([...connectionHeaders, 'authorization']);
const notFromApi = new Set([...connectionHeaders, ...ownHeaders.keys()]);

export interface DesktopWeb {
  /** Listens on the port or the next free one. */
  listen(requested: number): Promise<{ port: number; origin: string }>;
  close(): Promise<void>;
}

/**
 * Serves the built client to the main window, and passes the page's requests to the API server with the local token,
 * which the page itself never sees.
 */
export function createDesktopWeb(inputs: {
  clientFolder: string;
  /** Nothing while the API server is starting. */
  apiPort: () => number | undefined;
  /** What the user waits for, when that takes longer than a start does. */
  delay?: () => string | undefined;
  token: string;
}): DesktopWeb {
  // A folder of the client has no page of its own.
  const index = ['index.html', '../index.html'];
  const clientFiles = express().disable('x-powered-by').use(express.static(inputs.clientFolder, { index }));
  const credentials = ['Authorization', `Bearer ${inputs.token}`];
  const apiConnections = new Agent({ keepAlive: true });
  const pageConnections = new Set<Socket>();
  let origin = '';
  /** The same computer by its other name. */
  let otherHost = '';

  const server = createServer((request, response) => {
    const asked = request.url ?? '/';
    request.url = withoutWebBase(asked);
    if (!isBelow('/api', request.url) && !isBelow(realtimePath, request.url)) {
      response.setHeaders(ownHeaders);
      // A page from there could read, but nothing that it writes would pass for our own.
      if (request.headers.host === otherHost) response.writeHead(302, { location: origin + asked }).end();
      else clientFiles(request, response);
      return;
    }
    const port = inputs.apiPort();
    if (!isOwnPage(request, origin)) forbid(response);
    else if (port === undefined) refuseEarly(response, inputs.delay?.());
    else forward(request, response, { port, agent: apiConnections, credentials });
  });

  server.on('upgrade', (request, page, firstBytes) => {
    request.url = withoutWebBase(request.url ?? '/');
    const port = inputs.apiPort();
    const isRealtime = isBelow(realtimePath, request.url) && request.url !== realtimePath;
    if (!isRealtime || !isOwnPage(request, origin) || port === undefined) page.destroy();
    else tunnel(request, page, firstBytes, { port, credentials });
  });

  server.on('connection', (connection) => {
    pageConnections.add(connection);
    connection.once('close', () => pageConnections.delete(connection));
  });

  return {
    async listen(requested) {
      const port = await listenWithFallback(server, requested, HOST);
      origin = `http://${HOST}:${port}`;
      otherHost = `localhost:${port}`;
      return { port, origin };
    },
    async close() {
      const closed = new Promise<void>((resolve) => server.close(() => resolve()));
      for (const connection of pageConnections) connection.destroy();
      apiConnections.destroy();
      await closed;
    },
  };
}

function isBelow(path: string, target: string): boolean {
  return target.startsWith(path) && ['', '/', '?'].includes(target.charAt(path.length));
}

/**
 * A foreign page must not use the token: neither from its own origin nor under a name that it has pointed to this
 * computer. Links that open in the system's browser name no origin and pass.
 */
function isOwnPage({ headers }: IncomingMessage, ownOrigin: string): boolean {
  const isLocalName = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i.test(headers.host ?? '');
  const { origin = ownOrigin } = headers;
  return isLocalName && origin === ownOrigin && headers['sec-fetch-site'] !== 'cross-site';
}

function forbid(response: ServerResponse): void {
  response.setHeaders(ownHeaders);
  response.writeHead(403, { 'content-type': 'text/plain' }).end('Forbidden');
}

function refuse(
  response: ServerResponse,
  status: number,
  refusal: { error: string; code?: RefusalCode },
): void {
  response.setHeaders(ownHeaders);
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(refusal));
}

function refuseEarly(response: ServerResponse, delay: string | undefined): void {
  if (delay) refuse(response, 503, { error: delay, code: START_DELAYED });
  else refuse(response, 503, { error: '服务正在启动', code: SERVER_STARTING });
}

function forward(
  request: IncomingMessage,
  response: ServerResponse,
  api: { port: number; agent: Agent; credentials: string[] },
): void {
  const forwarded = openRequest({
    host: HOST,
    port: api.port,
    agent: api.agent,
    method: request.method,
    path: request.url,
    headers: [...headersWithout(notFromPage, request), ...api.credentials],
  });
  forwarded.once('response', (reply) => {
    const headers = [...headersWithout(notFromApi, reply), ...[...ownHeaders].flat()];
    response.writeHead(reply.statusCode ?? 502, reply.statusMessage, headers);
    // A reply that breaks off breaks the page's connection too: an error text at its end would pass for content.
    reply.once('error', () => response.destroy());
    reply.pipe(response);
  });
  forwarded.on('error', () => {
    if (response.headersSent) return;
    refuse(response, 502, { error: '本地服务暂时不可用，请从托盘重新连接' });
    // The page reads the answer only when its upload has been taken.
    request.resume();
  });
  response.once('close', () => {
    if (!response.writableFinished) forwarded.destroy();
  });
  request.pipe(forwarded);
}

/** Joins the page to the API server. What follows the first lines is theirs alone. */
function tunnel(
  request: IncomingMessage,
  page: Duplex,
  firstBytes: Buffer,
  api: { port: number; credentials: string[] },
): void {
  const headers = [...headersWithout(new Set(['authorization']), request), ...api.credentials];
  const lines = headers.map((text, index) => (index % 2 === 0 ? `${text}: ` : `${text}\r\n`));
  const connection = connect({ host: HOST, port: api.port, noDelay: true });
  connection.write(`${request.method} ${request.url} HTTP/1.1\r\n${lines.join('')}\r\n`, 'latin1');
  connection.write(firstBytes);
  pipeline(page, connection, page, () => {});
}

/** The headers as they came, name and value in turn, without those named. */
function headersWithout(names: ReadonlySet<string>, { rawHeaders }: IncomingMessage): string[] {
  const kept: string[] = [];
  for (let index = 0; index < rawHeaders.length; index += 2) {
    const [name = '', value = ''] = [rawHeaders[index], rawHeaders[index + 1]];
    if (!names.has(name.toLowerCase())) kept.push(name, value);
  }
  return kept;
}
