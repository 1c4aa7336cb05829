import { Router } from 'express';
import { newModelSchema } from '../../../shared/ai-models/model-inputs.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import { type AiProviderNeeds, addProvider, deleteProvider } from '../../services/ai-models/ai-providers.ts';

export function aiProfileRoutes(needs: AiProviderNeeds): Router {
  const router = Router();
  router.get(
    '/ai/providers',
    asyncRoute(async (request, response) => {
      response.json(await needs.repository.listAiProfiles(ownerOf(request)));
    }),
  );
  router.post(
    '/ai/providers',
    asyncRoute(async (request, response) => {
      const input = newModelSchema.parse(request.body);
      response.status(201).json(await addProvider(needs, ownerOf(request), input));
    }),
  );
  router.delete(
    '/ai/providers/:id',
    asyncRoute(async (request, response) => {
      await deleteProvider(needs, ownerOf(request), routeParam(request.params.id));
      response.status(204).end();
    }),
  );
  return router;
}
