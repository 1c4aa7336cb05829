import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import express from 'express';
import type { Logger } from 'pino';
import { applicationRoot, projectRoot } from '../../tools/runtime/roots.ts';
import { loadStandaloneAuth } from '../../tools/runtime/standalone-auth.ts';
import type { AppConfig } from '../config.ts';
import type { Database } from '../db/engine/database.ts';
import { migrate } from '../db/migrations/migrate.ts';
import { Repository } from '../db/repository.ts';
import { seed } from '../db/seeding/default-preferences.ts';
import { seedDemo } from '../db/seeding/demo-data.ts';
import { retireTranslationProvider } from '../db/seeding/retired-translation-provider.ts';
import { WorkbenchRepository } from '../db/settings/workbench-repository.ts';
import { RealtimeHub } from '../http/realtime-hub.ts';
import { acceptWebBase } from '../http/request-frame.ts';
import { NetworkProxyService } from '../network/proxy-service.ts';
import { EncryptionService } from '../security/encryption.ts';
import { AccountRemovalService } from '../services/accounts/account-removal.ts';
import { ContactAvatars } from '../services/contacts/contact-avatars.ts';
import { crmWorkflow } from '../services/crm/crm-workflow-store.ts';
import { HistorySyncService } from '../services/history/history-sync.ts';
import { PhoneHistoryService } from '../services/history/import/import-service.ts';
import { MediaStorageService } from '../services/messages/media-storage.ts';
import { OperationSettingsStore } from '../services/operations/operation-settings-store.ts';
import { UpdateChecker } from '../services/operations/update-checker.ts';
import { SendProtection } from '../services/sending/send-protection.ts';
import { TranslationService } from '../services/translation/translation-service.ts';
import { afterSendSteps } from './after-send.ts';
import { buildChannels } from './build-channels.ts';

interface Foundation {
  config: AppConfig;
  logger: Logger;
  database: Database;
}

export type AppServices = Awaited<ReturnType<typeof buildServices>>;

/**
 * Makes every service once, under the name by which the others ask for it. None of them works by itself yet; a stored
 * file that can't be read ends the start here.
 */
export async function buildServices({ config, logger, database }: Foundation) {
  const now = Date.now;
  const isTest = config.nodeEnv === 'test';
  const recordFile = (name: string) => (isTest ? undefined : join(projectRoot, '.data/config', name));

  const repository = await prepareDatabase(database, config);
  const workbench = new WorkbenchRepository(database);
  const encryption = await EncryptionService.create(config);
  const media = new MediaStorageService(config.mediaStoragePath);
  await media.initialize();

  const app = express();
  const server = createServer(app);
  // The web host uses its connections again. After a moment in which this process was too busy to answer, the usual
  // five seconds would be over, and the connection closed under the request that was just coming.
  server.keepAliveTimeout = 60_000;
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
  const { demo, whatsAppWeb, meta, channels } = buildChannels({
    config,
    logger,
    repository,
    publish,
    encryption,
    network,
    media,
    avatars,
    history: historySync,
    translateIncoming: (message) => translation.processIncoming(message),
  });

  const settings = new OperationSettingsStore(recordFile('operations.json'));
  await settings.load();
  const queue = new SendProtection({
    repository,
    settings,
    publish,
    logger,
    path: recordFile('send-queue.json'),
    afterSend: afterSendSteps({ repository, media, now }),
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
    beforeDelete: (_owner, accountId) => avatars.forgetAccount(accountId),
    forgetQueue: (accountId) => queue.forgetAccount(accountId),
    removeMedia: (storageKey) => media.remove(storageKey),
    removeAvatar: (storageKey) => avatars.removeStored(storageKey),
  });
  const workflow = crmWorkflow(database, recordFile('crm-workflow.json'));
  const phoneHistory = new PhoneHistoryService({
    database,
    repository,
    media,
    logger,
    now,
    path: recordFile('history-import-batches.json'),
  });

  const version = await applicationVersion();
  const updates = new UpdateChecker({
    settings,
    currentVersion: version,
    log: (line) => logger.info(line),
    now,
  });

  return {
    config,
    logger,
    now,
    version,
    database,
    repository,
    workbench,
    encryption,
    media,
    app,
    server,
    access,
    hub,
    publish,
    network,
    avatars,
    historySync,
    translation,
    demo,
    whatsAppWeb,
    meta,
    channels,
    settings,
    queue,
    removal,
    workflow,
    phoneHistory,
    updates,
  };
}

async function prepareDatabase(database: Database, config: AppConfig): Promise<Repository> {
  if (config.autoMigrate) await migrate(database);
  const repository = new Repository(database);
  await seed(database);
  await retireTranslationProvider(database);
  if (config.officialOnly) await repository.enforceOfficialIntegrationPreference();
  if (config.seedDemo) await seedDemo(database, repository, config);
  return repository;
}

async function applicationVersion(): Promise<string> {
  return JSON.parse(await readFile(join(applicationRoot, 'package.json'), 'utf8')).version;
}
