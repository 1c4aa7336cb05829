import { Router } from 'express';
import type { PublishEvent } from '../../shared/realtime-event.ts';
import { translationPreferencePatchSchema } from '../../shared/translation/translation-preference.ts';
import type { Repository } from '../db/repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import { changeTranslationPreference } from '../services/translation/change-preference.ts';

export function translationRoutes(needs: { repository: Repository; publish: PublishEvent }): Router {
  const router = Router();
  router.get(
    '/translation/preferences',
    asyncRoute(async (request, response) => {
      response.json(await needs.repository.getTranslationPreference(ownerOf(request)));
    }),
  );
  router.put(
    '/translation/preferences',
    asyncRoute(async (request, response) => {
      const patch = translationPreferencePatchSchema.parse(request.body);
      response.json(await changeTranslationPreference(needs, ownerOf(request), patch));
    }),
  );
  return router;
}
