import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { proto } from 'baileys';
import { pino } from 'pino';
import { afterAll, expect } from 'vitest';
import type { Database } from '../../server/db/engine/database.ts';
import { Repository } from '../../server/db/repository.ts';
import { NetworkProxyService } from '../../server/network/proxy-service.ts';
import { WhatsAppWebProvider } from '../../server/providers/whatsapp-web-provider.ts';
import { EncryptionService } from '../../server/security/encryption.ts';
import { ContactAvatars } from '../../server/services/contacts/contact-avatars.ts';
import { HistorySyncService } from '../../server/services/history/history-sync.ts';
import { MediaStorageService } from '../../server/services/messages/media-storage.ts';
import type { RealtimeEventType } from '../../shared/realtime-event.ts';
import type { Account } from '../../shared/types.ts';
import type { Clock } from '../../tools/clock.ts';
import { WhatsAppServer } from '../stand-ins/whatsapp/whatsapp-server.ts';
import { buildAccount } from './accounts.ts';

const seconds = 1000;

/** The channel of linked numbers as the server runs it, on its way to a WhatsApp of this test file. */
export async function startWhatsApp(database: Database) {
  const server = new WhatsAppServer();
  const proxyUrl = await server.listen();
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-whatsapp-'));
  const encryption = new EncryptionService(Buffer.alloc(32, 1));
  const repository = new Repository(database);
  const events: { type: RealtimeEventType; accountId: string | null; data: unknown }[] = [];
  const running: WhatsAppWebProvider[] = [];

  /** A new start of the server on the same data. */
  function start(clock?: Clock) {
    const publish = (type: RealtimeEventType, accountId: string | null, data: unknown) =>
      events.push({ type, accountId, data });
    const history = new HistorySyncService({ database, publish, ...(clock && { clock }) });
    const avatars = new ContactAvatars({ repository, folder: join(folder, 'avatars') });
    const network = new NetworkProxyService({
      path: undefined,
      encryption,
      config: { waWebProxyUrl: proxyUrl, metaProxyUrl: undefined },
      now: Date.now,
    });
    const provider = new WhatsAppWebProvider({
      repository,
      publish,
      encryption,
      network,
      history,
      avatars,
      media: new MediaStorageService(join(folder, 'media')),
      logger: pino({ enabled: false }),
      config: {
        waWebConnectTimeoutMs: 10 * seconds,
        waWebProxyConnectTimeoutMs: 10 * seconds,
        waWebDefaultQueryTimeoutMs: 10 * seconds,
        waWebKeepAliveIntervalMs: 25 * seconds,
        waWebRetryRequestDelayMs: 50,
        waWebQrTimeoutMs: 60 * seconds,
      },
      ...(clock && { clock }),
    });
    running.push(provider);
    return { provider, history, avatars };
  }
  afterAll(async () => {
    for (const provider of running) await provider.shutdown();
    server.close();
    rmSync(folder, { recursive: true });
  });

  const newAccount = (given: Partial<Account> = {}) =>
    buildAccount(database, { provider: 'whatsapp_web', riskAccepted: true, ...given });

  const statusOf = async (accountId: string) => (await repository.getAccount(accountId))?.status;

  /** An account that its user has just linked by pairing code, and whose phone has sent its first history. */
  async function link({ provider }: ReturnType<typeof start>, given: Partial<Account> = {}): Promise<Account> {
    const { id } = await newAccount(given);
    const { code } = await provider.requestPairingCode(id, `+${server.number}`);
    await server.device.typePairingCode(code);
    await soon(() => statusOf(id)).toBe('connected');
    server.device.history({ syncType: proto.HistorySync.HistorySyncType.INITIAL_BOOTSTRAP, conversations: [] });
    return (await repository.getAccount(id)) as Account;
  }

  return { server, repository, events, start, newAccount, link, statusOf, encryption };
}

/** Waits for what the system brings about by itself. */
export const soon = <Value>(find: () => Value) => expect.poll(find, { timeout: 20_000, interval: 20 });
