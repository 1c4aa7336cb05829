import { Router } from 'express';
import { appearanceInputSchema } from '../../shared/settings/workbench-settings.ts';
import type { WorkbenchRepository } from '../db/settings/workbench-repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';

export function settingsRoutes({ workbench }: { workbench: WorkbenchRepository }): Router {
  const router = Router();
  router.get(
    '/settings',
    asyncRoute(async (request, response) => {
      response.json(await workbench.getSettings(ownerOf(request)));
    }),
  );
  router.patch(
    '/settings/appearance',
    asyncRoute(async (request, response) => {
      const { theme } = appearanceInputSchema.parse(request.body);
      response.json(await workbench.saveSections(ownerOf(request), { appearance: theme }));
    }),
  );
  return router;
}
