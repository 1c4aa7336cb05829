import { expect, test } from 'vitest';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { NetworkProxyService } from '../network/proxy-service.ts';
import { EncryptionService } from '../security/encryption.ts';
import { networkRoutes } from './network.ts';

test('an owner sets a proxy, and connections hear of it before the answer', async () => {
  const network = new NetworkProxyService({
    path: undefined,
    encryption: new EncryptionService(Buffer.alloc(32, 1)),
    config: { waWebProxyUrl: undefined, metaProxyUrl: undefined },
    now: Date.now,
    testUrls: { whatsapp: 'http://127.0.0.1:1', meta: 'http://127.0.0.1:1' },
  });
  const changes: unknown[] = [];
  const onChange = async (owner: string) => {
    changes.push([owner, network.status(owner).whatsapp.address]);
  };
  const { ask, log } = await serveRoutes(networkRoutes({ network, onChange }));

  const proxyUrl = 'http://wang:s3cret@127.0.0.1:1';
  const saved = await ask('PUT', '/network', { proxyUrl });
  expect(saved).toMatchObject({ status: 200, body: { mode: 'manual', configFile: '内存配置' } });
  expect(await ask('GET', '/network')).toEqual(saved);
  expect(changes).toEqual([['u_wang', 'http://127.0.0.1:1']]);

  const tested = await ask('POST', '/network/test');
  expect(tested.body.results).toMatchObject([{ target: 'whatsapp' }, { target: 'meta', ok: false }]);

  const refusals = [
    await ask('PUT', '/network', { proxyUrl: `${proxyUrl}/pac` }),
    await ask('PUT', '/network', { proxyUrl: '', mode: 'manual' }),
    await ask('PUT', '/network', { proxyUrl, owner: 'u_li' }),
    await ask('PUT', '/network', { proxyUrl: proxyUrl.padEnd(2049, '0') }),
    await ask('POST', '/network/test', { target: 'meta' }),
  ];
  expect(refusals.map(({ status, body }) => [status, body.code])).toEqual([
    [422, 'INVALID_NETWORK_PROXY'],
    [422, 'INVALID_NETWORK_PROXY'],
    [400, 'INVALID_REQUEST'],
    [400, 'INVALID_REQUEST'],
    [400, 'INVALID_REQUEST'],
  ]);
  expect(changes).toHaveLength(1);
  expect(JSON.stringify([tested, refusals, log])).not.toContain('s3cret');
  await network.close();
});
