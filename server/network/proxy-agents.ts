import type { Agent as NodeAgent } from 'node:http';
import type { Socket } from 'node:net';
import { unescape as decodeLeniently } from 'node:querystring';
import { HttpsProxyAgent } from 'https-proxy-agent';
import { SocksClient } from 'socks';
import { SocksProxyAgent } from 'socks-proxy-agent';
import { Agent, buildConnector, type Dispatcher, ProxyAgent } from 'undici';

const CONNECT_LIMIT_MS = 8000;

/** One proxy for both kinds of client: `agent` for Node's requests and web sockets, `dispatcher` for `fetch`. */
export interface ProxyAgents {
  agent: NodeAgent;
  dispatcher: Dispatcher;
}

export function createProxyAgents(proxyUrl: string): ProxyAgents {
  const proxy = new URL(proxyUrl);
  // People type passwords as they are. A bare percent sign in one would make the libraries fail.
  proxy.username = encodeURIComponent(decodeLeniently(proxy.username));
  proxy.password = encodeURIComponent(decodeLeniently(proxy.password));
  if (proxy.protocol !== 'socks5:') {
    return { agent: new HttpsProxyAgent(proxy), dispatcher: new ProxyAgent(proxy.href) };
  }
  return {
    // "socks5h" leaves looking up the target's name to the proxy: behind it, names may resolve wrongly.
    agent: new SocksProxyAgent(proxy.href.replace('socks5:', 'socks5h:')),
    dispatcher: new Agent({ connect: connectorThroughSocks(proxy) }),
  };
}

function connectorThroughSocks(proxy: URL): buildConnector.connector {
  const secure = buildConnector({ timeout: CONNECT_LIMIT_MS });
  return (target, callback) => {
    const port = Number(target.port) || (target.protocol === 'https:' ? 443 : 80);
    openTunnel(proxy, target.hostname, port).then(
      (httpSocket) => {
        if (target.protocol === 'https:') secure({ ...target, httpSocket }, callback);
        else callback(null, httpSocket);
      },
      (error) => callback(error, null),
    );
  };
}

async function openTunnel(proxy: URL, host: string, port: number): Promise<Socket> {
  const { socket } = await SocksClient.createConnection({
    command: 'connect',
    proxy: {
      type: 5,
      host: proxy.hostname.replace(/^\[|\]$/g, ''),
      port: Number(proxy.port) || 1080,
      userId: decodeURIComponent(proxy.username),
      password: decodeURIComponent(proxy.password),
    },
    destination: { host, port },
    timeout: CONNECT_LIMIT_MS,
  });
  return socket;
}
