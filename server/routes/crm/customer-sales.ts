import { type Request, Router } from 'express';
import { z } from 'zod';
import { salesCreateSchema, salesRevisionSchema } from '../../../shared/crm/customer-sales.ts';
import { idSchema } from '../../../shared/ids.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { customerSales } from '../../db/crm/customer-sales-repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';

const pageSchema = z.strictObject({ cursor: idSchema.optional() });
const customerOf = (request: Request) => idSchema.parse(request.params.customerId);

export function customerSalesRoutes(store: BoundStore<typeof customerSales>): Router {
  const router = Router();
  router.get(
    '/customers/:customerId/sales',
    asyncRoute(async (request, response) => {
      const { cursor } = pageSchema.parse(request.query);
      response.json(await store.listSales(ownerOf(request), customerOf(request), cursor));
    }),
  );
  router.post(
    '/customers/:customerId/sales',
    asyncRoute(async (request, response) => {
      const customerId = customerOf(request);
      const input = salesCreateSchema.parse(request.body);
      response.status(201).json(await store.createSalesRecord(ownerOf(request), customerId, input));
    }),
  );
  router.post(
    '/customers/:customerId/sales/:id/revisions',
    asyncRoute(async (request, response) => {
      const [customerId, id] = [customerOf(request), idSchema.parse(request.params.id)];
      const input = salesRevisionSchema.parse(request.body);
      response.json(await store.reviseSalesRecord(ownerOf(request), customerId, id, input));
    }),
  );
  return router;
}
