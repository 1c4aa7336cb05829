import { Router } from 'express';
import { reminderRulesSchema, seenReminderSchema } from '../../../shared/crm/crm-reminder.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import type { CrmReminders } from '../../services/crm/crm-reminders.ts';
import type { CrmWorkflowStore } from '../../services/crm/crm-workflow-store.ts';
import { scopeOf } from './overview.ts';

interface ReminderRouteNeeds {
  reminders: CrmReminders;
  workflow: CrmWorkflowStore;
}

export function reminderRoutes({ reminders, workflow }: ReminderRouteNeeds): Router {
  const router = Router();
  router.get(
    '/reminders',
    asyncRoute(async (request, response) => {
      const { accountId } = request.query;
      const scope = scopeOf(request, typeof accountId === 'string' ? accountId : undefined);
      response.json(await reminders.list(scope));
    }),
  );
  router.post(
    '/reminders/seen',
    asyncRoute(async (request, response) => {
      const { id, version } = seenReminderSchema.parse(request.body);
      await reminders.acknowledge(ownerOf(request), id, version);
      response.json({ ok: true });
    }),
  );
  router.get(
    '/reminder-rules',
    asyncRoute(async (request, response) => {
      response.json(await workflow.get(ownerOf(request), 'rules'));
    }),
  );
  router.put(
    '/reminder-rules',
    asyncRoute(async (request, response) => {
      const rules = reminderRulesSchema.parse(request.body);
      await workflow.set(ownerOf(request), 'rules', rules);
      response.json(rules);
    }),
  );
  return router;
}
