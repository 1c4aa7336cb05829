import { type Request, Router } from 'express';
import { z } from 'zod';
import { requirementActionSchema } from '../../../shared/crm/customer-requirements.ts';
import { idSchema } from '../../../shared/ids.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { customerRequirements } from '../../db/crm/customer-requirements-repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';

const pageSchema = z.strictObject({ cursor: idSchema.optional() });
const evidenceSchema = pageSchema.extend({ accountId: idSchema, conversationId: idSchema });
const customerOf = (request: Request) => idSchema.parse(request.params.customerId);

export function customerRequirementsRoutes(store: BoundStore<typeof customerRequirements>): Router {
  const router = Router();
  router.get(
    '/customers/:customerId/requirements',
    asyncRoute(async (request, response) => {
      const { cursor } = pageSchema.parse(request.query);
      response.json(await store.listRequirements(ownerOf(request), customerOf(request), cursor));
    }),
  );
  router.get(
    '/customers/:customerId/requirements/messages',
    asyncRoute(async (request, response) => {
      const { cursor, ...conversation } = evidenceSchema.parse(request.query);
      const place = { customerId: customerOf(request), ...conversation };
      response.json(await store.listRequirementEvidence(ownerOf(request), place, cursor));
    }),
  );
  router.post(
    '/customers/:customerId/requirements',
    asyncRoute(async (request, response) => {
      const customerId = customerOf(request);
      const action = requirementActionSchema.parse(request.body);
      response.json(await store.changeRequirements(ownerOf(request), customerId, action));
    }),
  );
  return router;
}
