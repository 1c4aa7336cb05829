import { Router } from 'express';
import type { Logger } from 'pino';
import { errorTypeOf } from '../../tools/error-code.ts';
import type { RuntimeMetadata } from '../../tools/runtime/runtime-record.ts';
import type { Database } from '../db/engine/database.ts';
import { asyncRoute } from '../http/route.ts';

const DATABASE_PROBE_TTL_MS = 60_000;

interface HealthNeeds {
  database: Pick<Database, 'kind' | 'query'>;
  activeConnections: () => number;
  demoProviderEnabled: boolean;
  isShuttingDown: () => boolean;
  requestedPort: number;
  /** The port the server listens on; the requested one before it does. */
  boundPort: () => number;
  runtimeRecord: () => RuntimeMetadata | null;
  now: () => number;
  logger: Logger;
}

/** Tells a supervisor, without a login, whether the process lives and whether it can serve. */
export function healthRoutes(needs: HealthNeeds): Router {
  const { database, now, logger } = needs;
  let probedAt = Number.NEGATIVE_INFINITY;

  /** Why the server can't serve, or null. Only a success is remembered, so that recovery shows at once. */
  async function obstacle(requestId: string): Promise<string | null> {
    if (needs.isShuttingDown()) return 'shutting_down';
    // The computer's clock may have been set back since.
    if (Math.abs(now() - probedAt) < DATABASE_PROBE_TTL_MS) return null;
    try {
      await database.query('SELECT 1 AS ready');
      probedAt = now();
      return null;
    } catch (error) {
      probedAt = Number.NEGATIVE_INFINITY;
      logger.warn({ requestId, errorType: errorTypeOf(error) }, 'database readiness check failed');
      return 'database_unavailable';
    }
  }

  const readiness = (readyStatus: string) =>
    asyncRoute(async (_request, response) => {
      const reason = await obstacle(response.locals.requestId);
      if (reason) response.status(503).json({ status: 'not_ready', ready: false, reason, ...details(needs) });
      else response.json({ status: readyStatus, ready: true, ...details(needs) });
    });

  const router = Router();
  router.get('/live', (_request, response) => {
    response.json({ status: 'ok', live: true, shuttingDown: needs.isShuttingDown(), ...details(needs) });
  });
  router.get('/ready', readiness('ready'));
  router.get('/', readiness('ok'));
  return router;
}

function details(needs: HealthNeeds): object {
  const record = needs.runtimeRecord();
  // The record of an earlier launch may still lie there.
  const shell = record?.apiPid === process.pid ? record : null;
  return {
    database: needs.database.kind,
    activeConnections: needs.activeConnections(),
    demoProviderEnabled: needs.demoProviderEnabled,
    timestamp: new Date(needs.now()).toISOString(),
    apiPort: needs.boundPort(),
    requestedApiPort: needs.requestedPort,
    webPort: shell?.webPort,
    requestedWebPort: shell?.requestedWebPort,
  };
}

/** Tells the page which channels and integrations this server offers. */
export function capabilityRoutes(settings: {
  crmBaseUrl: string;
  crmJwtSecret: string | undefined;
  demoProviderEnabled: boolean;
  officialOnly: boolean;
}): Router {
  const { crmBaseUrl, crmJwtSecret, demoProviderEnabled, officialOnly } = settings;
  const offer = {
    externalCrmConfigured: Boolean(crmBaseUrl && crmJwtSecret),
    demoProviderEnabled,
    officialOnly,
    providers: { demo: demoProviderEnabled, whatsapp_web: !officialOnly, meta: true },
  };
  return Router().get('/capabilities', (_request, response) => {
    response.json(offer);
  });
}
