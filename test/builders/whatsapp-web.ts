import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pino } from 'pino';
import type { Database } from '../../server/db/engine/database.ts';
import { Repository } from '../../server/db/repository.ts';
import { NetworkProxyService } from '../../server/network/proxy-service.ts';
import { WhatsAppWebProvider } from '../../server/providers/whatsapp-web-provider.ts';
import { EncryptionService } from '../../server/security/encryption.ts';
import { ContactAvatars } from '../../server/services/contacts/contact-avatars.ts';
import { HistorySyncService } from '../../server/services/history/history-sync.ts';
import { MediaStorageService } from '../../server/services/messages/media-storage.ts';
import type { PublishEvent } from '../../shared/realtime-event.ts';
import type { Clock } from '../../tools/clock.ts';

const seconds = 1000;

interface ChannelOptions {
  /** All that leaves goes there; without it nobody is reached. */
  proxyUrl?: string;
  folder?: string;
  publish?: PublishEvent;
  clock?: Clock | undefined;
}

/** The channel of linked numbers with its services, as the server builds them. */
export function buildWhatsAppWeb(
  database: Database,
  { proxyUrl = 'http://127.0.0.1:9/', folder = tmpdir(), publish = () => {}, clock }: ChannelOptions = {},
) {
  const repository = new Repository(database);
  const encryption = new EncryptionService(Buffer.alloc(32, 1));
  const history = new HistorySyncService({ database, publish, ...(clock && { clock }) });
  const avatars = new ContactAvatars({ repository, folder: join(folder, 'avatars') });
  const media = new MediaStorageService(join(folder, 'media'));
  const config = { waWebProxyUrl: proxyUrl, metaProxyUrl: undefined };
  const whatsAppWeb = new WhatsAppWebProvider({
    repository,
    publish,
    encryption,
    network: new NetworkProxyService({ path: undefined, encryption, config, now: Date.now }),
    history,
    avatars,
    media,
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
  return { whatsAppWeb, history, avatars, media, encryption };
}
