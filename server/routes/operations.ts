import { Router } from 'express';
import {
  type QueuedSendAction,
  queuedSendSchema,
  withdrawalSchema,
} from '../../shared/sending/queue-inputs.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import type { OperationSettingsStore } from '../services/operations/operation-settings-store.ts';
import type { UpdateChecker } from '../services/operations/update-checker.ts';

/** What the owner sees of the send queue, and what they decide about a message that it holds. */
interface SendQueue {
  status(owner: string): Promise<object>;
  retry(owner: string, id: string, action: QueuedSendAction): Promise<object>;
  withdraw(owner: string, accountId: string, clientMessageId: string): Promise<void>;
}

export function operationRoutes(needs: {
  settings: OperationSettingsStore;
  updates: UpdateChecker;
  queue: SendQueue;
}): Router {
  const { settings, updates, queue } = needs;
  const router = Router();
  router.get(
    '/operations',
    asyncRoute(async (request, response) => {
      response.json(await queue.status(ownerOf(request)));
    }),
  );
  router.put(
    '/operations',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const saved = await settings.save(owner, request.body);
      updates.clear(owner);
      response.json(saved);
    }),
  );
  router.get('/updates', (request, response) => {
    response.json(updates.status(ownerOf(request)));
  });
  router.post(
    '/updates/check',
    asyncRoute(async (request, response) => {
      response.json(await updates.check(ownerOf(request)));
    }),
  );
  router.post(
    '/send-queue/retry',
    asyncRoute(async (request, response) => {
      const { id, action } = queuedSendSchema.parse(request.body);
      response.json(await queue.retry(ownerOf(request), id, action));
    }),
  );
  router.post(
    '/send-queue/withdraw',
    asyncRoute(async (request, response) => {
      const { accountId, clientMessageId } = withdrawalSchema.parse(request.body);
      await queue.withdraw(ownerOf(request), accountId, clientMessageId);
      response.status(204).end();
    }),
  );
  return router;
}
