import { once } from 'node:events';
import { createServer, get } from 'node:https';
import type { AddressInfo } from 'node:net';
import { fetch } from 'undici';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { certificate, certificateKey, trustStandIns } from '../../test/stand-ins/certificate.ts';
import { startHttpProxy, startSocksProxy } from '../../test/stand-ins/proxies.ts';
import { createProxyAgents } from './proxy-agents.ts';

const site = createServer({ cert: certificate, key: certificateKey }, (request, response) => {
  response.end(`hello from ${request.headers.host}`);
});
let port: number;
beforeAll(async () => {
  trustStandIns();
  site.listen(0, '127.0.0.1');
  await once(site, 'listening');
  ({ port } = site.address() as AddressInfo);
});
afterAll(() => {
  site.close();
  site.closeAllConnections();
});

test.each([
  ['an HTTP proxy', startHttpProxy, undefined, ''],
  ['an HTTP proxy with a login', startHttpProxy, 'me@work:50%:x', 'me%40work:50%:x@'],
  ['a SOCKS5 proxy', startSocksProxy, undefined, ''],
  ['a SOCKS5 proxy with a login', startSocksProxy, 'me@work:50%:x', 'me%40work:50%:x@'],
])(
  'both kinds of client reach WhatsApp through %s, which looks up the name',
  async (_, start, login, typed) => {
    const proxy = await start({ port, ...(login && { login }) });
    const { agent, dispatcher } = createProxyAgents(new URL(proxy.url.replace('//', `//${typed}`)).href);
    const answer = await fetch('https://web.whatsapp.com', { dispatcher });
    expect(await answer.text()).toBe('hello from web.whatsapp.com');

    const [response] = await once(get('https://web.whatsapp.com', { agent }), 'response');
    expect(String(await response.toArray())).toBe('hello from web.whatsapp.com');
    expect(proxy.targets).toEqual(['web.whatsapp.com:443', 'web.whatsapp.com:443']);

    await expect(fetch('https://other.example', { dispatcher })).rejects.toThrow('fetch failed');
    agent.destroy();
    await dispatcher.destroy();
  },
);
