import { type Request, type Response, Router } from 'express';
import { catalogueText } from '../../../shared/crm/client-panel.ts';
import {
  classificationSchema,
  clientOpportunitySchema,
  clientTaskControlSchema,
  clientTaskPatchSchema,
  clientTaskSchema,
} from '../../../shared/crm/client-panel-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { idSchema } from '../../../shared/ids.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { clientPanelRows } from '../../db/crm/client-panel-rows.ts';
import type { clientTasks } from '../../db/crm/client-tasks.ts';
import type { customerRequirements } from '../../db/crm/customer-requirements-repository.ts';
import type { customerSales } from '../../db/crm/customer-sales-repository.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import { type CatalogueNeeds, loadCatalogue } from '../../services/crm/catalogue.ts';
import { loadClientPanel } from '../../services/crm/client-panel.ts';
import { addClientTask, controlClientTask, editClientTask } from '../../services/crm/client-task-changes.ts';
import type { CrmWorkflowStore } from '../../services/crm/crm-workflow-store.ts';

interface ClientPanelNeeds extends CatalogueNeeds {
  repository: Repository;
  store: BoundStore<typeof clientPanelRows> &
    BoundStore<typeof clientTasks> &
    BoundStore<typeof customerRequirements> &
    BoundStore<typeof customerSales>;
  workflow: CrmWorkflowStore;
  publish: PublishEvent;
  now: () => number;
}

type Answer = (chat: Conversation, owner: string, request: Request, response: Response) => unknown;

/** What the page shows and changes beside an open chat. Every change is answered with all of it. */
export function clientPanelRoutes(needs: ClientPanelNeeds): Router {
  const { repository, store, workflow, publish } = needs;
  const router = Router();

  /** Asks with the caller's conversation, which the path names. */
  const onChat = (answer: Answer) =>
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const chat = await repository.getConversation(owner, idSchema.parse(request.params.id));
      if (!chat) throw new DomainError('CLIENT_PANEL_NOT_FOUND', 404, '客户会话不存在或无权查看');
      response.json(await answer(chat, owner, request, response));
    });
  /** The same for a change, after which the conversation is read again, here and in other windows. */
  const afterChange = (change: Answer) =>
    onChat(async (chat, owner, request, response) => {
      const made = await change(chat, owner, request, response);
      publish('conversation.workflow.updated', chat.accountId, { conversationId: chat.id });
      const changed = (await repository.getConversation(owner, chat.id)) ?? chat;
      return Object.assign(await loadClientPanel(needs, owner, changed), made);
    });
  const taskId = (request: Request) => idSchema.parse(request.params.taskId);

  const panel = '/conversations/:id/client-panel';
  const tasks = '/conversations/:id/client-tasks';
  router.get(
    panel,
    onChat((chat, owner) => loadClientPanel(needs, owner, chat)),
  );
  router.patch(
    panel,
    afterChange(async ({ id, contactId }, owner, request) => {
      const change = clientOpportunitySchema.parse(request.body);
      await store.saveClientNotes(owner, contactId, change);
      const details = { stageChanged: change.stageOverride !== undefined };
      await repository.audit('crm.manual-stage', 'conversation', id, 'success', details);
    }),
  );
  router.post(
    tasks,
    afterChange(async (chat, owner, request, response) => {
      const taskId = await addClientTask(needs, owner, chat, clientTaskSchema.parse(request.body));
      response.status(201);
      return { taskId };
    }),
  );
  router.patch(
    `${tasks}/:taskId`,
    afterChange((chat, owner, request) =>
      editClientTask(needs, owner, chat, taskId(request), clientTaskPatchSchema.parse(request.body)),
    ),
  );
  router.delete(
    `${tasks}/:taskId`,
    afterChange(({ id }, owner, request) => store.deleteClientTask(owner, id, taskId(request))),
  );
  router.post(
    `${tasks}/:taskId/control`,
    afterChange((chat, owner, request) =>
      controlClientTask(needs, owner, chat, taskId(request), clientTaskControlSchema.parse(request.body)),
    ),
  );
  router.patch(
    '/conversations/:id/classification',
    afterChange(async ({ id }, owner, request) => {
      const { kind } = classificationSchema.parse(request.body);
      await workflow.classify(owner, id, kind);
      await repository.audit('crm.classification', 'conversation', id, 'success', { kind });
    }),
  );
  router.get(
    '/conversations/:id/requirements-summary',
    onChat(async ({ id, accountId, contactId }, owner) => {
      const customerId = (await store.readClientNotes(owner, contactId))?.customerId;
      return customerId ? store.requirementsOf(owner, { customerId, accountId, conversationId: id }) : null;
    }),
  );
  router.get(
    `${panel}/catalogue`,
    onChat(async (_chat, owner) => {
      const products = await loadCatalogue(needs, owner);
      return { text: catalogueText(products, 'images'), products };
    }),
  );
  return router;
}
