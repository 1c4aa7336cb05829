import { Router } from 'express';
import { z } from 'zod';
import { receptionInput } from '../../shared/reception/settings-schema.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute, routeParam } from '../http/route.ts';
import type { ReceptionService } from '../services/reception/reception-service.ts';

const pauseSchema = z.strictObject({ paused: z.boolean() });
/** The words that the person has read: the server may have newer ones by now. */
const approvalSchema = z.object({ reply: z.string().optional() }).default({});

export function receptionRoutes({ reception }: { reception: ReceptionService }): Router {
  const router = Router();

  router.get(
    '/reception',
    asyncRoute(async (request, response) => {
      response.json(await reception.overview(ownerOf(request)));
    }),
  );

  router.put(
    '/reception/settings',
    asyncRoute(async (request, response) => {
      const input = receptionInput.parse(request.body);
      response.json(await reception.saveSettings(ownerOf(request), input));
    }),
  );

  router.post(
    '/reception/jobs/:id/approve',
    asyncRoute(async (request, response) => {
      const { reply } = approvalSchema.parse(request.body);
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
        const { paused } = pauseSchema.parse(request.body);
        response.json(await reception.setPaused(ownerOf(request), routeParam(request.params.id), paused));
      }),
    );

  return router;
}
