import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { proto } from 'baileys';
import { afterAll, expect, vi } from 'vitest';
import type { Database } from '../../server/db/engine/database.ts';
import { Repository } from '../../server/db/repository.ts';
import type { WhatsAppWebProvider } from '../../server/providers/whatsapp-web-provider.ts';
import type { PublishEvent, RealtimeEventType } from '../../shared/realtime-event.ts';
import type { Account } from '../../shared/types.ts';
import type { Clock } from '../../tools/clock.ts';
import { patience } from '../patience.ts';
import { WhatsAppServer } from '../stand-ins/whatsapp/whatsapp-server.ts';
import { buildAccount } from './accounts.ts';
import { buildWhatsAppWeb } from './whatsapp-web.ts';

const often = { ...patience, interval: 20 };

/** The channel on its way to a WhatsApp of this test file. */
export async function startWhatsApp(database: Database) {
  const server = new WhatsAppServer();
  const proxyUrl = await server.listen();
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-whatsapp-'));
  const repository = new Repository(database);
  const events: { type: RealtimeEventType; accountId: string | null; data: unknown }[] = [];
  const publish: PublishEvent = (type, accountId, data) => events.push({ type, accountId, data });
  const running: WhatsAppWebProvider[] = [];

  /** A new start of the server on the same data. */
  function start(clock?: Clock) {
    const channel = buildWhatsAppWeb(database, { proxyUrl, folder, publish, clock });
    running.push(channel.whatsAppWeb);
    return channel;
  }
  afterAll(async () => {
    for (const whatsAppWeb of running) await whatsAppWeb.shutdown();
    server.close();
    rmSync(folder, { recursive: true, force: true });
  });

  const newAccount = (given: Parameters<typeof buildAccount>[1] = {}) =>
    buildAccount(database, { provider: 'whatsapp_web', riskAccepted: true, ...given });

  const statusOf = async (accountId: string) => (await repository.accountOfAnyOwner(accountId))?.status;

  /** An account that its user has just linked by pairing code, and whose phone has sent its first history. */
  async function link(
    { whatsAppWeb, history }: ReturnType<typeof start>,
    given: Parameters<typeof buildAccount>[1] = {},
  ): Promise<Account> {
    const { id } = await newAccount(given);
    const { code } = await whatsAppWeb.requestPairingCode(id, `+${server.number}`);
    await server.device.typePairingCode(code);
    await vi.waitUntil(async () => (await statusOf(id)) === 'connected', often);
    server.device.history({
      syncType: proto.HistorySync.HistorySyncType.INITIAL_BOOTSTRAP,
      conversations: [],
    });
    // Until then the client library holds back what arrives.
    await vi.waitUntil(async () => (await history.status(id))?.missing, often);
    return (await repository.accountOfAnyOwner(id)) as Account;
  }

  return { server, repository, events, start, newAccount, link, statusOf };
}

/** Waits in a test for what the system brings about by itself. */
export const soon = <Value>(find: () => Value) => expect.poll(find, often);
