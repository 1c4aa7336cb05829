import { Router } from 'express';
import { checkedRange, customerAnalytics, shanghaiPeriod } from '../../../shared/crm/analytics.ts';
import {
  analyticsQuerySchema,
  contactPromotionSchema,
  customerListSchema,
  manualFollowupSchema,
  newCustomerSchema,
  timelineQuerySchema,
} from '../../../shared/crm/customer-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { idSchema } from '../../../shared/ids.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { customerReads } from '../../db/crm/customer-repository.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import type { CrmCustomerService } from '../../services/crm/crm-customer-service.ts';
import { occurredFollowup } from '../../services/crm/manual-followup.ts';
import { addCustomer } from '../../services/crm/new-customer.ts';
import { scopeOf } from './overview.ts';

interface CustomerNeeds {
  repository: Repository;
  store: BoundStore<typeof customerReads>;
  publish: PublishEvent;
  now: () => number;
  customers: CrmCustomerService;
}

export function crmRoutes({ repository, store, publish, now, customers }: CustomerNeeds): Router {
  const router = Router();
  router.post(
    '/customers/from-contact',
    asyncRoute(async (request, response) => {
      const { contactId } = contactPromotionSchema.parse(request.body);
      const owner = ownerOf(request);
      const promoted = await store.promoteContact(owner, contactId);
      response.status(promoted.alreadyCustomer ? 200 : 201).json(promoted);
      const contact = await repository.getContact(owner, contactId);
      if (contact) publish('contact.upserted', contact.accountId, contact);
    }),
  );
  router.post(
    '/customers',
    asyncRoute(async (request, response) => {
      const input = newCustomerSchema.parse(request.body);
      const contact = await addCustomer(repository, ownerOf(request), input);
      publish('contact.upserted', contact.accountId, contact);
      response.status(201).json({ id: contact.customerId });
    }),
  );
  router.get(
    '/customers',
    asyncRoute(async (request, response) => {
      // Whoever asks for nothing in particular gets all of them, without what is to do.
      if (Object.keys(request.query).length === 0) {
        response.json(await store.listCustomers(ownerOf(request)));
        return;
      }
      const query = customerListSchema.parse(request.query);
      const { start, end, accountId } = query;
      if (!start !== !end || (start && end && Date.parse(start) >= Date.parse(end))) {
        throw new DomainError('ANALYTICS_RANGE', 400, '请选择有效的开始和结束时间');
      }
      response.json(await customers.page(scopeOf(request, accountId), query));
    }),
  );
  router.get(
    '/customers/pending',
    asyncRoute(async (request, response) => {
      response.json(await store.listPendingIdentities(ownerOf(request)));
    }),
  );
  router.get(
    '/customers/:id',
    asyncRoute(async (request, response) => {
      response.json(await customers.profile(ownerOf(request), idSchema.parse(request.params.id)));
    }),
  );
  router.get(
    '/customers/:id/timeline',
    asyncRoute(async (request, response) => {
      const { cursor } = timelineQuerySchema.parse(request.query);
      const customerId = idSchema.parse(request.params.id);
      response.json(await customers.timeline(ownerOf(request), customerId, cursor));
    }),
  );
  router.get(
    '/customers/:id/events',
    asyncRoute(async (request, response) => {
      const customerId = idSchema.parse(request.params.id);
      response.json(await store.listFollowupEvents(ownerOf(request), customerId));
    }),
  );
  router.post(
    '/followup-events',
    asyncRoute(async (request, response) => {
      const followup = occurredFollowup(manualFollowupSchema.parse(request.body), now());
      response.status(201).json(await store.addManualFollowup(ownerOf(request), followup));
    }),
  );
  router.get(
    '/analytics',
    asyncRoute(async (request, response) => {
      const { period, start, end } = analyticsQuerySchema.parse(request.query);
      const time = now();
      const range = start && end ? checkedRange({ start, end }) : shanghaiPeriod(period, time);
      response.json(customerAnalytics(await customers.facts(ownerOf(request), range.start), range, time));
    }),
  );
  return router;
}
