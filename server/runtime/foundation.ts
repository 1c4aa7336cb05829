import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import express from 'express';
import type { Logger } from 'pino';
import { calendarDay } from '../../shared/calendar-day.ts';
import type { Message } from '../../shared/types.ts';
import { applicationRoot, projectRoot } from '../../tools/runtime/roots.ts';
import { loadStandaloneAuth } from '../../tools/runtime/standalone-auth.ts';
import type { AppConfig } from '../config.ts';
import type { Database } from '../db/engine/database.ts';
import { Repository } from '../db/repository.ts';
import { workbenchRepository } from '../db/settings/workbench-repository.ts';
import { RealtimeHub } from '../http/realtime-hub.ts';
import { acceptWebBase } from '../http/request-frame.ts';
import { NetworkProxyService } from '../network/proxy-service.ts';
import { DemoProvider } from '../providers/demo-provider.ts';
import { MetaProvider } from '../providers/meta-provider.ts';
import { ProviderManager } from '../providers/provider-manager.ts';
import { WhatsAppWebProvider } from '../providers/whatsapp-web-provider.ts';
import { EncryptionService } from '../security/encryption.ts';
import { AccountRemovalService } from '../services/accounts/account-removal.ts';
import { ContactAvatars } from '../services/contacts/contact-avatars.ts';
import { crmWorkflow } from '../services/crm/crm-workflow-store.ts';
import { HistorySyncService } from '../services/history/history-sync.ts';
import { MediaStorageService } from '../services/messages/media-storage.ts';
import { OperationSettingsStore } from '../services/operations/operation-settings-store.ts';
import { SendProtection } from '../services/sending/send-protection.ts';
import { customerLanguageOf } from '../services/translation/customer-language.ts';
import { TranslationService } from '../services/translation/translation-service.ts';
import { afterSendSteps } from './after-send.ts';
import type { Hooks } from './hooks.ts';

export type Foundation = Awaited<ReturnType<typeof buildFoundation>>;

/**
 * What every feature may build on: the database, the channels, the send queue and all that these need. None of it works
 * by itself yet; a stored file that can't be read ends the start here.
 */
export async function buildFoundation(given: { config: AppConfig; logger: Logger; database: Database }) {
  const { config, logger, database } = given;
  const { enableDemoProvider: demoProviderEnabled, officialOnly } = config;
  const now = () => Date.now();
  const isTest = config.nodeEnv === 'test';
  /** Where a feature keeps a file of its own; in tests nowhere. */
  const recordFile = (name: string) => (isTest ? undefined : join(projectRoot, '.data/config', name));

  const repository = new Repository(database);
  const workbench = workbenchRepository(database);
  const encryption = await EncryptionService.create(config);
  const media = new MediaStorageService(config.mediaStoragePath);
  await media.initialize();

  const app = express();
  const server = createServer(app);
  // The web host uses its connections again. After a moment in which this process was too busy to answer, the usual
  // five seconds would be over, and the connection closed under the request that was just coming.
  server.keepAliveTimeout = 60_000;
  const boundPort = () => (server.address() as AddressInfo | null)?.port ?? config.port;
  const access = { standalone: loadStandaloneAuth(), crmJwtSecret: config.crmJwtSecret };
  const hub = new RealtimeHub({ server, webOrigin: config.webOrigin, access });
  acceptWebBase(server);
  const { publish } = hub;

  const network = new NetworkProxyService({
    path: config.networkProxySettingsPath,
    encryption,
    config,
    now,
  });
  await network.load();
  const avatars = new ContactAvatars({ repository, folder: config.avatarStoragePath });
  const historySync = new HistorySyncService({ database, publish });
  const translation = new TranslationService({ config, repository, encryption, publish });
  const customerLanguage = customerLanguageOf(database);
  const workflow = crmWorkflow(database, recordFile('crm-workflow.json'));
  const hooks: Hooks = {
    inbound: [],
    afterSend: afterSendSteps({ database, repository, media, now }),
    afterConversationRemoval: [],
    beforeAccountRemoval: [(_owner, accountId) => avatars.forgetAccount(accountId)],
    afterRefusedRemoval: [],
    afterAccountRemoval: [
      ({ owner, conversations, tasks }) => workflow.forget(owner, [...conversations, ...tasks]),
    ],
  };

  const channelServices = {
    config,
    logger,
    repository,
    publish,
    encryption,
    network,
    media,
    avatars,
    history: historySync,
    translateIncoming: (message: Message) => translation.processIncoming(message),
    onReport: (message: Message) => queue.takeReport(message),
    onInbound: (message: Message) => {
      for (const hear of hooks.inbound) hear(message);
    },
  };
  const demo = new DemoProvider(channelServices);
  const whatsAppWeb = new WhatsAppWebProvider(channelServices);
  const meta = new MetaProvider(channelServices);
  const channels = new ProviderManager({
    repository,
    providers: { demo, whatsapp_web: whatsAppWeb, meta },
    demoProviderEnabled,
    officialOnly,
  });

  const settings = new OperationSettingsStore(recordFile('operations.json'));
  await settings.load();
  const queue = new SendProtection({
    repository,
    settings,
    publish,
    logger,
    path: recordFile('send-queue.json'),
    afterSend: hooks.afterSend,
    get documents() {
      return hooks.documents;
    },
    ...(isTest && { delayMs: 0 }),
  });
  await queue.load();

  const removal = new AccountRemovalService({
    database,
    beginRemoval: (accountId) => queue.beginAccountRemoval(accountId),
    disconnect: async (accountId) => {
      await channels.disconnect(accountId);
      await whatsAppWeb.settleForAccountRemoval(accountId);
    },
    beforeDelete: async (...account) => {
      for (const forget of hooks.beforeAccountRemoval) await forget(...account);
    },
    afterRefusal: async (accountId) => {
      for (const resume of hooks.afterRefusedRemoval) await resume(accountId);
    },
    afterDelete: async (removed) => {
      for (const forget of hooks.afterAccountRemoval) await forget(removed);
    },
    forgetQueue: (accountId) => queue.forgetAccount(accountId),
    removeMedia: (storageKey) => media.remove(storageKey),
    removeAvatar: (storageKey) => avatars.removeStored(storageKey),
    get quotationDrafts() {
      return hooks.quotationDrafts;
    },
  });

  return {
    config,
    demoProviderEnabled,
    officialOnly,
    logger,
    now,
    /** The day that documents are issued on, and that decides whether a quotation is still valid. */
    documentToday: () => calendarDay(new Date(now()), config.documentTimeZone),
    version: await applicationVersion(),
    recordFile,
    database,
    repository,
    workbench,
    encryption,
    media,
    app,
    server,
    boundPort,
    access,
    hub,
    publish,
    publishToOwner: hub.publishToOwner,
    network,
    avatars,
    historySync,
    translation,
    customerLanguage,
    demo,
    whatsAppWeb,
    meta,
    channels,
    settings,
    queue,
    removal,
    workflow,
    hooks,
  };
}

async function applicationVersion(): Promise<string> {
  return JSON.parse(await readFile(join(applicationRoot, 'package.json'), 'utf8')).version;
}
