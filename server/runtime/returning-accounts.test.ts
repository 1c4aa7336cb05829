import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { buildMetaNumber } from '../../test/builders/meta-channel.ts';
import { GraphApi } from '../../test/stand-ins/graph-api.ts';
import { WhatsAppServer } from '../../test/stand-ins/whatsapp/whatsapp-server.ts';
import { loadConfig } from '../config.ts';
import { createAppRuntime } from './create-runtime.ts';
import { reconnectLinkedAccounts } from './returning-accounts.ts';

/** The data root of this file. Modules read it when they are loaded. */
const root = await vi.hoisted(async () => {
  const { mkdtempSync } = await import('node:fs');
  const { tmpdir } = await import('node:os');
  const folder = mkdtempSync(`${tmpdir()}/quorvel-root-`);
  process.env.VORN_DATA_ROOT = folder;
  return folder;
});
afterAll(() => rmSync(root, { recursive: true }));

test('a number stays with the account that held it, over a restart and a change of the network', async () => {
  const phone = new WhatsAppServer();
  const graph = new GraphApi();
  graph.number.display_phone_number = `+${phone.number}`;
  const config = loadConfig({
    NODE_ENV: 'test',
    EMBEDDED_DB_PATH: randomUUID(),
    // The key of the account that the test builds.
    SESSION_MASTER_KEY: Buffer.alloc(32, 1).toString('base64'),
    META_GRAPH_BASE_URL: `http://127.0.0.1:${await graph.listen()}`,
    WA_WEB_PROXY_URL: await phone.listen(),
  });
  onTestFinished(() => {
    phone.close();
    graph.close();
  });
  const start = async () => {
    const runtime = await createAppRuntime(config);
    onTestFinished(runtime.close);
    return runtime;
  };

  const first = await start();
  const { accountId: official, owner } = await buildMetaNumber(first.database, graph);
  await first.channels.connect(official);
  const { id: mistaken } = await buildAccount(first.database, { ownerUserId: owner, riskAccepted: true });
  const { code } = await first.whatsAppWeb.requestPairingCode(mistaken, `+${phone.number}`);
  await phone.device.typePairingCode(code);
  const online = async ({ repository }: typeof first) => [
    (await repository.getAccount(official))?.status,
    (await repository.getMetaCredentialSecret(official))?.sendingEnabled,
    (await repository.getAccount(mistaken))?.status,
  ];
  await expect.poll(() => online(first)).toEqual(['connected', true, 'degraded']);
  await first.close();

  const { connections } = phone;
  const second = await start();
  await expect.poll(() => online(second)).toEqual(['connected', true, 'degraded']);
  await reconnectLinkedAccounts(second, owner);
  expect((await second.repository.getAccount(mistaken))?.lastError).toContain('“Official”');
  expect(phone.connections).toBe(connections);
});
