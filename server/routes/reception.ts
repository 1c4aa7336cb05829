import { Router } from 'express';
import {
  receptionApprovalSchema,
  receptionPauseSchema,
  receptionQuerySchema,
} from '../../shared/reception/reception-inputs.ts';
import { receptionInputSchema } from '../../shared/reception/settings-schema.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute, routeParam } from '../http/route.ts';
import type { ReceptionService } from '../services/reception/reception-service.ts';

export function receptionRoutes({ reception }: { reception: ReceptionService }): Router {
  const router = Router();

  router.get(
    '/reception',
    asyncRoute(async (request, response) => {
      const { conversationId } = receptionQuerySchema.parse(request.query);
      response.json(await reception.overview(ownerOf(request), conversationId));
    }),
  );

  router.put(
    '/reception/settings',
    asyncRoute(async (request, response) => {
      const input = receptionInputSchema.parse(request.body);
      response.json(await reception.saveSettings(ownerOf(request), input));
    }),
  );

  router.post(
    '/reception/jobs/:id/approve',
    asyncRoute(async (request, response) => {
      const { reply } = receptionApprovalSchema.parse(request.body);
      response.json(await reception.approveReview(ownerOf(request), routeParam(request.params.id), reply));
    }),
  );

  router
    .route('/conversations/:id/reception')
    .get(
      asyncRoute(async (request, response) => {
        response.json(await reception.state(ownerOf(request), routeParam(request.params.id)));
      }),
    )
    .patch(
      asyncRoute(async (request, response) => {
        const { paused } = receptionPauseSchema.parse(request.body);
        response.json(await reception.setPaused(ownerOf(request), routeParam(request.params.id), paused));
      }),
    );

  return router;
}
