import { tmpdir } from 'node:os';
import { Router } from 'express';
import { pino } from 'pino';
import { loadConfig } from '../../server/config.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { RealtimeHub } from '../../server/http/realtime-hub.ts';
import { buildFeatures } from '../../server/runtime/all-features.ts';
import { assembleApp } from '../../server/runtime/assemble-app.ts';
import { buildFoundation } from '../../server/runtime/foundation.ts';
import { realtimeEventName } from '../../shared/realtime-event.ts';

const nobody = 'http://127.0.0.1:9/';

/**
 * Every route below `/api/v1`, with the services behind them as the server builds them, over the database. Nothing has
 * started, so what is given to the queue waits there for ever. `events` is what was published.
 */
export async function serverRoutes(
  database: Database,
  {
    officialOnly = false,
    demoProviderEnabled = true,
    allowPrivateAiEndpoints = false,
    allowPrivateProductPages = false,
    autoChatCache = false,
    importsFolder = tmpdir(),
    /** Where map, tariff and rate service stand. */
    pricingServices = nobody.slice(0, -1),
    /** Where Meta's Graph API stands, if anything is sent there. */
    graphUrl = '',
  } = {},
) {
  const config = loadConfig({
    NODE_ENV: 'test',
    WHATSAPP_OFFICIAL_ONLY: String(officialOnly),
    ALLOW_DEMO_PROVIDER: String(demoProviderEnabled),
    ALLOW_PRIVATE_AI_ENDPOINTS: String(allowPrivateAiEndpoints),
    SESSION_MASTER_KEY: Buffer.alloc(32, 1).toString('base64'),
    MEDIA_STORAGE_PATH: tmpdir(),
    AVATAR_STORAGE_PATH: tmpdir(),
    WORKBENCH_IMPORTS_PATH: importsFolder,
    PRODUCT_IMPORT_ALLOW_PRIVATE_URLS: String(allowPrivateProductPages),
    AUTO_CHAT_CACHE: String(autoChatCache),
    AMAP_KEY: 'key',
    HSCIQ_API_KEY: 'key',
    AMAP_BASE_URL: pricingServices,
    HSCIQ_BASE_URL: pricingServices,
    EXCHANGE_RATE_URL: pricingServices,
    WA_WEB_PROXY_URL: nobody,
    ...(graphUrl ? { META_GRAPH_BASE_URL: graphUrl } : { META_PROXY_URL: nobody }),
    WHISPER_SERVER_BIN: '/nowhere/whisper-server',
  });
  const base = await buildFoundation({ config, database, logger: pino({ enabled: false }) });
  const events: Parameters<RealtimeHub['publish']>[] = [];
  base.hub.events.on(realtimeEventName, ({ eventType, accountId, data }) => {
    events.push([eventType, accountId, data]);
  });
  const features = await buildFeatures(base);
  assembleApp(base, features);
  const routes = Router();
  for (const feature of features) {
    for (const [path, routers] of Object.entries(feature.routes ?? {})) {
      if (path.startsWith('/api/v1')) routes.use(path.slice('/api/v1'.length) || '/', routers);
    }
  }
  return { ...base, routes, events };
}
