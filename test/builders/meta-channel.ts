import { randomInt } from 'node:crypto';
import { createServer, type Server } from 'node:http';
import express from 'express';
import { pino } from 'pino';
import { onTestFinished } from 'vitest';
import type { Database } from '../../server/db/engine/database.ts';
import { Repository } from '../../server/db/repository.ts';
import { errorHandler } from '../../server/http/errors.ts';
import { NetworkProxyService } from '../../server/network/proxy-service.ts';
import type { MetaNeeds } from '../../server/providers/meta/channel.ts';
import { MetaProvider } from '../../server/providers/meta-provider.ts';
import { metaWebhookRoutes } from '../../server/routes/accounts/meta-webhooks.ts';
import { EncryptionService } from '../../server/security/encryption.ts';
import {
  createMetaApp,
  type MetaAccessNeeds,
  saveMetaConfiguration,
} from '../../server/services/accounts/meta-access.ts';
import type { MetaConfigurationInput } from '../../shared/accounts/account-inputs.ts';
import type { RealtimeEventType } from '../../shared/realtime-event.ts';
import { GraphApi } from '../stand-ins/graph-api.ts';
import { buildAccount } from './accounts.ts';
import { buildContact, randomPhone } from './contacts.ts';
import { buildConversation } from './conversations.ts';

export const verifyToken = 'the token that we chose';

const encryption = new EncryptionService(Buffer.alloc(32, 1));

/** The channel to Meta, whose Graph API listens at the port. */
export function buildMetaChannel(database: Database, graphPort: number, given: Partial<MetaNeeds> = {}) {
  const repository = new Repository(database);
  const events: { type: RealtimeEventType; accountId: string | null; data: unknown }[] = [];
  const config = { waWebProxyUrl: undefined, metaProxyUrl: undefined };
  const meta = new MetaProvider({
    repository,
    publish: (type, accountId, data) => events.push({ type, accountId, data }),
    encryption,
    network: new NetworkProxyService({ path: undefined, encryption, config, now: Date.now }),
    config: { metaGraphBaseUrl: `http://127.0.0.1:${graphPort}` },
    ...given,
  });
  return { meta, repository, events };
}

/** What Meta's pages tell the user of a number. */
type NumberAccess = Pick<GraphApi, 'appSecret' | 'wabaId' | 'phoneNumberId' | 'accessToken'>;

/** An account whose user has entered all that the Graph API asks for. */
export async function buildMetaNumber(
  database: Database,
  { appSecret, wabaId, phoneNumberId, accessToken }: NumberAccess,
  channels: MetaAccessNeeds['channels'] = { disconnect: async () => {} },
) {
  const needs = { repository: new Repository(database), encryption, channels };
  const account = await buildAccount(database, { provider: 'meta', name: 'Official' });
  const owner = account.ownerUserId ?? '';
  const app = await createMetaApp(needs, owner, {
    name: 'Our app',
    appId: String(randomInt(1e9, 1e10)),
    appSecret,
    verifyToken,
  });
  const access = { appConfigId: app.id, wabaId, phoneNumberId, accessToken, graphApiVersion: 'v23.0' };
  /** Saves it again, with what has changed. */
  const configure = async (given: Partial<MetaConfigurationInput> = {}) => {
    const present = (await needs.repository.accountOfAnyOwner(account.id)) ?? account;
    await saveMetaConfiguration(needs, owner, present, { ...access, ...given });
  };
  await configure();
  return { accountId: account.id, owner, app, configure };
}

/** The chat with a customer, who has not written yet. */
export async function buildMetaChat(database: Database, accountId: string, phone = randomPhone()) {
  const contact = { accountId, phone, providerContactId: phone.slice(1), source: 'meta' } as const;
  return buildConversation(database, await buildContact(database, contact));
}

/** A number with a Graph API and a channel of its own, for as long as the running test. */
export async function startMeta(database: Database, given: Partial<MetaNeeds> = {}) {
  const graph = new GraphApi();
  const graphPort = await graph.listen();
  const channel = buildMetaChannel(database, graphPort, given);
  onTestFinished(() => {
    channel.meta.shutdown();
    graph.close();
  });
  const number = await buildMetaNumber(database, graph, channel.meta);
  const account = () => channel.repository.accountOfAnyOwner(number.accountId);
  const credential = () => channel.repository.getMetaCredentialSecret(number.accountId);
  return { graph, graphPort, ...channel, ...number, account, credential };
}

/** What Meta calls, as the whole server mounts it. */
export function webhookServer(meta: MetaProvider): Server {
  const app = express();
  app.use('/api/webhooks/meta', metaWebhookRoutes({ meta }));
  app.use(errorHandler(pino({ enabled: false })));
  return createServer(app);
}
