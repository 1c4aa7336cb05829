import { once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { onTestFinished } from 'vitest';
import { answerFromAfar } from './from-afar.ts';

/** A proxy program on this machine, for as long as the running test. */
interface ProxyStandIn {
  /** Without a login. */
  url: string;
  /** Whom it was asked to connect to, as "name:port". */
  targets: string[];
}

interface ProxyOptions {
  /** All tunnels end at this local port, whatever name they are for. */
  port: number;
  /** "user:password"; without it, everybody may use the proxy. */
  login?: string;
}

export async function startHttpProxy({ port, login }: ProxyOptions): Promise<ProxyStandIn> {
  const targets: string[] = [];
  const expected = login && `Basic ${Buffer.from(login).toString('base64')}`;
  const server = createHttpServer();
  server.on('connect', (request, client: Socket) => {
    targets.push(request.url ?? '');
    if (expected && request.headers['proxy-authorization'] !== expected) {
      client.end('HTTP/1.1 407 Proxy Authentication Required\r\ncontent-length: 0\r\n\r\n');
      return;
    }
    client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
    answerFromAfar(client, () => joinTo(port, client));
  });
  return { url: `http://127.0.0.1:${await listen(server)}`, targets };
}

export async function startSocksProxy({ port, login }: ProxyOptions): Promise<ProxyStandIn> {
  const targets: string[] = [];
  const server = createServer(async (client) => {
    // The client waits for each answer before it goes on, so that a message comes in one piece.
    const receive = async (): Promise<Buffer> => (await once(client, 'data'))[0];
    const method = login ? 2 : 0;
    const methods = (await receive()).subarray(2);
    if (!methods.includes(method)) return client.end(Buffer.from([5, 0xff]));
    client.write(Buffer.from([5, method]));
    if (login) {
      const isRight = readLogin(await receive()) === login;
      client.write(Buffer.from([1, isRight ? 0 : 1]));
      if (!isRight) return client.end();
    }
    targets.push(readTarget(await receive()));
    client.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
    answerFromAfar(client, () => joinTo(port, client));
  });
  return { url: `socks5://127.0.0.1:${await listen(server)}`, targets };
}

/** Takes every connection and never says a word, like a proxy program that hangs. */
export async function startSilentProxy(): Promise<{ url: string; connected: Promise<unknown> }> {
  const server = createServer();
  const connected = once(server, 'connection');
  return { url: `http://127.0.0.1:${await listen(server)}`, connected };
}

/** A version byte, then user name and password, each behind its length. */
function readLogin(message: Buffer): string {
  const passwordAt = 2 + message.readUInt8(1);
  return `${message.subarray(2, passwordAt)}:${message.subarray(passwordAt + 1)}`;
}

/** Version, command, a zero, the kind of address (1: IPv4, 3: a name behind its length), address and port. */
function readTarget(message: Buffer): string {
  const host = message[3] === 3 ? message.subarray(5, -2).toString() : message.subarray(4, -2).join('.');
  return `${host}:${message.readUInt16BE(message.length - 2)}`;
}

function joinTo(port: number, client: Socket): void {
  const target = connect(port, '127.0.0.1');
  for (const [one, other] of [
    [client, target],
    [target, client],
  ] as const) {
    one.pipe(other);
    one.on('error', () => other.destroy());
  }
}

async function listen(server: Server): Promise<number> {
  const clients = new Set<Socket>();
  server.on('connection', (client) => clients.add(client));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.close();
    for (const client of clients) client.destroy();
  });
  return (server.address() as AddressInfo).port;
}
