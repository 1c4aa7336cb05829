import { Router } from 'express';
import { followupPatchSchema, workflowPatchSchema } from '../../shared/conversations/conversation-inputs.ts';
import { inferConversationStage } from '../../shared/conversations/sales-stage.ts';
import { DomainError } from '../../shared/domain-error.ts';
import type { PublishEvent } from '../../shared/realtime-event.ts';
import type { Repository } from '../db/repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute, routeParam } from '../http/route.ts';
import type { CrmWorkflowStore } from '../services/crm/crm-workflow-store.ts';
import { changeNextStep } from '../services/crm/next-step.ts';

export function intelligenceRoutes(needs: {
  repository: Repository;
  workflow: CrmWorkflowStore;
  publish: PublishEvent;
}): Router {
  const { repository, publish } = needs;
  const router = Router();
  router.patch(
    '/conversations/:id/intelligence',
    asyncRoute(async (request, response) => {
      const patch = workflowPatchSchema.parse(request.body);
      const owner = ownerOf(request);
      const conversation = await changeNextStep(needs, owner, routeParam(request.params.id), patch);
      if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, 'Conversation not found');
      const { id, accountId, stageOverride, nextAction, dueAt, nextActionStatus } = conversation;
      const stage = inferConversationStage(await repository.listMessages(id, owner), stageOverride);
      response.json({ workflow: { ...stage, nextAction, dueAt, nextActionStatus } });
      publish('conversation.workflow.updated', accountId, { conversationId: id });
    }),
  );
  router.patch(
    '/followups/:id',
    asyncRoute(async (request, response) => {
      const { status, dueAt } = followupPatchSchema.parse(request.body);
      const [id, owner] = [routeParam(request.params.id), ownerOf(request)];
      const followup = await repository.updateConversationFollowupStatus(id, status, owner, dueAt);
      if (!followup) throw new DomainError('FOLLOWUP_NOT_FOUND', 404, 'Follow-up item not found');
      await repository.audit('conversation.followup.updated', 'followup', id, 'success', { status });
      response.json(followup);
    }),
  );
  return router;
}
