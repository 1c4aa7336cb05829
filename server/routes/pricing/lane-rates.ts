import { Router } from 'express';
import { z } from 'zod';
import { idSchema } from '../../../shared/ids.ts';
import { laneRateInputSchema } from '../../../shared/pricing/lane-rates.ts';
import { bindStores } from '../../db/bind-stores.ts';
import type { Database } from '../../db/engine/database.ts';
import { laneRates } from '../../db/pricing/lane-rates.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';

const importSchema = z.strictObject({ rows: z.array(laneRateInputSchema).min(1).max(200) });

export function laneRateRoutes({ database }: { database: Database }): Router {
  const store = bindStores(database, laneRates);
  const router = Router();
  router.get(
    '/',
    asyncRoute(async (request, response) => {
      response.json(await store.listLaneRates(ownerOf(request)));
    }),
  );
  router.post(
    '/',
    asyncRoute(async (request, response) => {
      const input = laneRateInputSchema.parse(request.body);
      const [added] = await store.addLaneRates(ownerOf(request), [input]);
      response.status(201).json(added);
    }),
  );
  router.post(
    '/import',
    asyncRoute(async (request, response) => {
      const { rows } = importSchema.parse(request.body);
      response.status(201).json(await store.addLaneRates(ownerOf(request), rows));
    }),
  );
  router.put(
    '/:id',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(request.params.id);
      const input = laneRateInputSchema.parse(request.body);
      response.json(await store.editLaneRate(ownerOf(request), id, input));
    }),
  );
  router.delete(
    '/:id',
    asyncRoute(async (request, response) => {
      await store.removeLaneRate(ownerOf(request), idSchema.parse(request.params.id));
      response.json({ deleted: true });
    }),
  );
  return router;
}
