import { tmpdir } from 'node:os';
import { Router } from 'express';
import { pino } from 'pino';
import type { Database } from '../../server/db/engine/database.ts';
import { Repository } from '../../server/db/repository.ts';
import { WorkbenchRepository } from '../../server/db/settings/workbench-repository.ts';
import { DemoProvider } from '../../server/providers/demo-provider.ts';
import { ProviderManager } from '../../server/providers/provider-manager.ts';
import { accountRoutes } from '../../server/routes/accounts/accounts.ts';
import { channelPreferenceRoutes } from '../../server/routes/accounts/channel-preference.ts';
import { metaAppRoutes } from '../../server/routes/accounts/meta-apps.ts';
import { routingRuleRoutes } from '../../server/routes/accounts/routing-rules.ts';
import { aiProfileRoutes } from '../../server/routes/ai-models/ai-profiles.ts';
import { aiProviderRoutes } from '../../server/routes/ai-models/ai-providers.ts';
import { contactRoutes } from '../../server/routes/contacts/contacts.ts';
import { crmContactRoutes } from '../../server/routes/contacts/crm-contacts.ts';
import { conversationRoutes } from '../../server/routes/conversations.ts';
import { demoRoutes } from '../../server/routes/demo.ts';
import { intelligenceRoutes } from '../../server/routes/intelligence.ts';
import { settingsRoutes } from '../../server/routes/settings.ts';
import { translationRoutes } from '../../server/routes/translation.ts';
import { EncryptionService } from '../../server/security/encryption.ts';
import { AccountRemovalService } from '../../server/services/accounts/account-removal.ts';
import { CrmWorkflowStore } from '../../server/services/crm/crm-workflow-store.ts';
import { MediaStorageService } from '../../server/services/messages/media-storage.ts';
import { OperationSettingsStore } from '../../server/services/operations/operation-settings-store.ts';
import { SendProtection } from '../../server/services/sending/send-protection.ts';
import { TranslationService } from '../../server/services/translation/translation-service.ts';
import type { PublishEvent } from '../../shared/realtime-event.ts';
import { buildWhatsAppWeb } from './whatsapp-web.ts';

/**
 * The routes of accounts, contacts and conversations over the database, with demo accounts as the channel. `events`
 * is what they publish; what is given to the `queue` waits there for ever.
 */
export function coreRoutes(
  database: Database,
  { officialOnly = false, demoProviderEnabled = true, allowPrivateAiEndpoints = false } = {},
) {
  const repository = new Repository(database);
  const events: Parameters<PublishEvent>[] = [];
  const publish = (...event: Parameters<PublishEvent>) => {
    events.push(event);
  };
  const demo = new DemoProvider({ repository, publish });
  const switches = { officialOnly, demoProviderEnabled };
  const providers = { demo, whatsapp_web: demo, meta: demo };
  const channels = new ProviderManager({ repository, providers, ...switches });
  const settings = new OperationSettingsStore(undefined);
  const queue = new SendProtection({
    repository,
    settings,
    publish,
    logger: pino({ enabled: false }),
    path: undefined,
  });
  const media = new MediaStorageService(tmpdir());
  const removal = new AccountRemovalService({
    database,
    beginRemoval: (accountId) => queue.beginAccountRemoval(accountId),
    disconnect: (accountId) => channels.disconnect(accountId),
    forgetQueue: (accountId) => queue.forgetAccount(accountId),
    removeMedia: (storageKey) => media.remove(storageKey),
  });
  const workflow = new CrmWorkflowStore({ path: undefined });
  const { whatsAppWeb } = buildWhatsAppWeb(database);
  const encryption = new EncryptionService(Buffer.alloc(32, 1));
  const models = { config: { allowPrivateAiEndpoints }, repository, encryption };
  const needs = {
    ...switches,
    ...models,
    whatsAppWeb,
    publish,
    channels,
    removal,
    demo,
    workflow,
    hub: { registerAccountOwner: () => {} },
    queue,
    translation: new TranslationService({ ...models, publish, retryAfterMs: [5, 10] }),
    now: () => Date.now(),
  };
  const routes = Router().use(
    accountRoutes(needs),
    metaAppRoutes(needs),
    channelPreferenceRoutes(needs),
    routingRuleRoutes(needs),
    contactRoutes(needs),
    crmContactRoutes(needs),
    conversationRoutes(needs),
    intelligenceRoutes(needs),
    aiProviderRoutes(needs),
    aiProfileRoutes(needs),
    translationRoutes(needs),
    demoRoutes(needs),
    settingsRoutes({ workbench: new WorkbenchRepository(database) }),
  );
  return { ...needs, routes, events };
}
