import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import { listenWithFallback, requestedPorts } from './listen-with-fallback.ts';

test('a taken port moves on to the next free one, however many are taken', async () => {
  const others = Array.from({ length: 100 }, () => createServer());
  const last = createServer((_, response) => response.end('last'));
  try {
    const taken: number[] = [];
    for (const server of others) taken.push(await listenWithFallback(server, taken.at(-1) ?? 0, '127.0.0.1'));
    const port = await listenWithFallback(last, taken[0] ?? 0, '127.0.0.1');
    expect(port).toBeGreaterThan(Math.max(...taken));
    expect(await (await fetch(`http://127.0.0.1:${port}`)).text()).toBe('last');
  } finally {
    for (const server of [...others, last]) server.close();
    last.closeAllConnections();
  }
});

test('an address that is not ours is no matter of ports', async () => {
  await expect(listenWithFallback(createServer(), 3200, '192.0.2.1')).rejects.toThrow('EADDRNOTAVAIL');
});

test.each([
  [{}, { apiPort: 3200, webPort: 5290 }],
  [
    { PORT: '8080', WEB_PORT: '5300' },
    { apiPort: 8080, webPort: 5300 },
  ],
  [
    { API_PORT: '', PORT: '8080', WEB_PORT: '65536' },
    { apiPort: 3200, webPort: 5290 },
  ],
])('the ports asked for by %j', (environment, ports) => {
  expect(requestedPorts(environment)).toEqual(ports);
});
