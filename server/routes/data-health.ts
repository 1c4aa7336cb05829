import { Router } from 'express';
import { z } from 'zod';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import { checkHealth, type HealthCheckNeeds } from '../services/data-health/health-check.ts';

/** Of the page on the desktop, which knows of backups; empty before the first one. */
const querySchema = z.strictObject({ lastBackupAt: z.string().max(40).exactOptional() });

export function dataHealthRoutes(needs: HealthCheckNeeds): Router {
  const router = Router();
  router.get(
    '/',
    asyncRoute(async (request, response) => {
      const { lastBackupAt } = querySchema.parse(request.query);
      response.json(await checkHealth(needs, ownerOf(request), lastBackupAt === '' ? null : lastBackupAt));
    }),
  );
  return router;
}
