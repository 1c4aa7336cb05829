import { Router } from 'express';
import { idSchema } from '../../../shared/ids.ts';
import {
  laneRateImportSchema,
  laneRateInputSchema,
  newLaneRateSchema,
} from '../../../shared/pricing/lane-rates.ts';
import type { LaneRateStore } from '../../db/pricing/lane-rates.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';

export function laneRateRoutes({ lanes }: { lanes: LaneRateStore }): Router {
  const router = Router();
  router.get(
    '/',
    asyncRoute(async (request, response) => {
      response.json(await lanes.listLaneRates(ownerOf(request)));
    }),
  );
  router.post(
    '/',
    asyncRoute(async (request, response) => {
      const { requestId, ...input } = newLaneRateSchema.parse(request.body);
      const [added] = await lanes.addLaneRates(ownerOf(request), [input], requestId);
      response.status(201).json(added);
    }),
  );
  router.post(
    '/import',
    asyncRoute(async (request, response) => {
      const { rows, requestId } = laneRateImportSchema.parse(request.body);
      response.status(201).json(await lanes.addLaneRates(ownerOf(request), rows, requestId));
    }),
  );
  router.put(
    '/:id',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(request.params.id);
      const input = laneRateInputSchema.parse(request.body);
      response.json(await lanes.editLaneRate(ownerOf(request), id, input));
    }),
  );
  router.delete(
    '/:id',
    asyncRoute(async (request, response) => {
      await lanes.removeLaneRate(ownerOf(request), idSchema.parse(request.params.id));
      response.json({ deleted: true });
    }),
  );
  return router;
}
