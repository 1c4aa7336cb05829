import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import express, { type Express } from 'express';
import { applicationRoot } from '../../tools/runtime/roots.ts';
import { readRuntimeSync } from '../../tools/runtime/runtime-record.ts';
import { requireCrmAuth } from '../http/auth.ts';
import { errorHandler, routeNotFound } from '../http/errors.ts';
import { jsonBody, requestFrame } from '../http/request-frame.ts';
import { accountRoutes } from '../routes/accounts/accounts.ts';
import { channelPreferenceRoutes } from '../routes/accounts/channel-preference.ts';
import { linkedDeviceRoutes } from '../routes/accounts/linked-device.ts';
import { metaAppRoutes } from '../routes/accounts/meta-apps.ts';
import { metaWebhookRoutes } from '../routes/accounts/meta-webhooks.ts';
import { routingRuleRoutes } from '../routes/accounts/routing-rules.ts';
import { aiProfileRoutes } from '../routes/ai-models/ai-profiles.ts';
import { aiProviderRoutes } from '../routes/ai-models/ai-providers.ts';
import { contactRoutes } from '../routes/contacts/contacts.ts';
import { crmContactRoutes } from '../routes/contacts/crm-contacts.ts';
import { conversationRoutes } from '../routes/conversations.ts';
import { demoRoutes } from '../routes/demo.ts';
import { capabilities, healthRoutes } from '../routes/health.ts';
import { phoneHistoryRoutes } from '../routes/history/history-import.ts';
import { historySyncRoutes } from '../routes/history/history-sync.ts';
import { intelligenceRoutes } from '../routes/intelligence.ts';
import { mediaRoutes } from '../routes/messages/media.ts';
import { messageRoutes } from '../routes/messages/messages.ts';
import { networkRoutes } from '../routes/network.ts';
import { operationRoutes } from '../routes/operations.ts';
import { workbenchRuntimeRoutes } from '../routes/runtime.ts';
import { settingsRoutes } from '../routes/settings.ts';
import { translationRoutes } from '../routes/translation.ts';
import type { AppServices } from './build-services.ts';
import { logNetworkStatus } from './network-status-line.ts';
import { reconnectLinkedAccounts } from './returning-accounts.ts';

/** Mounts everything that the server answers. The order counts: whoever stands first answers, or reads the body. */
export function assembleApp(services: AppServices, isShuttingDown: () => boolean): void {
  const { app, server, config, logger, access, network, channels, database, now } = services;
  const { enableDemoProvider: demoProviderEnabled, officialOnly } = config;
  const needs = { ...services, demoProviderEnabled, officialOnly };
  const boundPort = () => (server.address() as AddressInfo | null)?.port ?? config.port;

  app.use(requestFrame({ logger, webOrigin: config.webOrigin }));
  // Before the parser and the login: Meta signs the bytes, and has no other way to show who it is.
  app.use('/api/webhooks/meta', metaWebhookRoutes(needs));
  app.use(jsonBody);
  app.use('/api/v1', requireCrmAuth(access));

  app.use(
    '/api/v1',
    networkRoutes({
      network,
      onChange: (owner) => {
        logNetworkStatus(services, owner);
        return reconnectLinkedAccounts(services, owner);
      },
    }),
  );
  app.use('/api/v1/workbench', workbenchRuntimeRoutes({ ...needs, boundPort }));
  app.use('/api/v1/workbench', operationRoutes(needs));
  app.use('/api/v1/workbench', settingsRoutes(needs));

  app.use(
    '/api/health',
    healthRoutes({
      database,
      activeConnections: () => channels.activeConnectionCount(),
      demoProviderEnabled,
      isShuttingDown,
      requestedPort: config.port,
      boundPort,
      runtimeRecord: readRuntimeSync,
      now,
      logger,
    }),
  );
  app.get('/api/v1/capabilities', capabilities({ ...config, demoProviderEnabled }));

  app.use('/api/v1', channelPreferenceRoutes(needs), metaAppRoutes(needs), accountRoutes(needs));
  app.use('/api/v1', linkedDeviceRoutes(needs), historySyncRoutes(needs));
  app.use('/api/v1', contactRoutes(needs), conversationRoutes(needs), intelligenceRoutes(needs));
  app.use('/api/v1/imports/whatsapp-text', phoneHistoryRoutes(needs));
  app.use('/api/v1', messageRoutes(needs), mediaRoutes(needs));
  app.use('/api/v1', aiProviderRoutes(needs), aiProfileRoutes(needs), translationRoutes(needs));
  app.use('/api/v1', routingRuleRoutes(needs), crmContactRoutes(needs));
  if (demoProviderEnabled) app.use('/api/v1', demoRoutes(needs));

  if (config.nodeEnv === 'production') serveClient(app);
  app.use(routeNotFound);
  app.use(errorHandler(logger));
}

/** Where no web host stands before the server, it serves the built client itself. Its page knows its own addresses. */
function serveClient(app: Express): void {
  const root = join(applicationRoot, 'dist/web');
  app.use(express.static(root, { redirect: false }));
  app.get(/^(?!\/api\/)/, (_request, response) => response.sendFile('index.html', { root }));
}
