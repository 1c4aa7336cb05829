import { Router } from 'express';
import { followupPatchSchema, workflowPatchSchema } from '../../shared/conversations/conversation-inputs.ts';
import { DomainError } from '../../shared/domain-error.ts';
import { traitFeedbackSchema } from '../../shared/intelligence/intelligence-inputs.ts';
import type { PublishEvent } from '../../shared/realtime-event.ts';
import type { Repository } from '../db/repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute, routeParam } from '../http/route.ts';
import type { CrmWorkflowStore } from '../services/crm/crm-workflow-store.ts';
import { changeNextStep } from '../services/crm/next-step.ts';
import type { ConversationIntelligenceService } from '../services/intelligence/intelligence-service.ts';
import { ownedConversation } from './messages/owned-conversation.ts';

export function intelligenceRoutes(needs: {
  repository: Repository;
  workflow: CrmWorkflowStore;
  publish: PublishEvent;
  intelligence: ConversationIntelligenceService;
}): Router {
  const { repository, publish, intelligence } = needs;
  const router = Router();
  router.get(
    '/conversations/:id/intelligence',
    asyncRoute(async (request, response) => {
      const id = routeParam(request.params.id);
      response.json(await intelligence.getConversationIntelligence(ownerOf(request), id));
    }),
  );
  router.patch(
    '/conversations/:id/intelligence',
    asyncRoute(async (request, response) => {
      const patch = workflowPatchSchema.parse(request.body);
      const owner = ownerOf(request);
      const conversation = await changeNextStep(needs, owner, routeParam(request.params.id), patch);
      if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, 'Conversation not found');
      const { id, accountId } = conversation;
      response.json(await intelligence.getConversationIntelligence(owner, id));
      publish('conversation.workflow.updated', accountId, { conversationId: id });
    }),
  );
  router.post(
    '/conversations/:id/intelligence/analyze',
    asyncRoute(async (request, response) => {
      const { id } = await ownedConversation(repository, request);
      const result = await intelligence.analyzeConversation(ownerOf(request), id, { forceRules: true });
      await repository.audit('conversation.analysis.generated', 'conversation', id, 'success', {
        sourceMessageCount: result.analysis.sourceMessageCount,
        followupCount: result.followups.length,
      });
      response.json(result);
    }),
  );
  router.put(
    '/conversations/:id/intelligence/feedback',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { id } = await ownedConversation(repository, request);
      const feedback = traitFeedbackSchema.parse(request.body);
      await repository.saveConversationTraitFeedback(owner, { ...feedback, conversationId: id });
      await intelligence.analyzeConversation(owner, id, { forceRules: true });
      const { traitKey, verdict } = feedback;
      const details = { traitKey, verdict };
      await repository.audit('conversation.trait.feedback', 'conversation', id, 'success', details);
      response.json(await intelligence.getConversationIntelligence(owner, id));
    }),
  );
  router.delete(
    '/conversations/:id/intelligence/feedback/:traitKey',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { id } = await ownedConversation(repository, request);
      const traitKey = routeParam(request.params.traitKey);
      if (!(await repository.deleteConversationTraitFeedback(owner, id, traitKey))) {
        throw new DomainError('TRAIT_FEEDBACK_NOT_FOUND', 404, 'Trait feedback not found');
      }
      await repository.restoreConversationFollowupsByTraitKey(owner, id, traitKey);
      await intelligence.analyzeConversation(owner, id, { forceRules: true });
      const details = { traitKey };
      await repository.audit('conversation.trait.feedback.removed', 'conversation', id, 'success', details);
      response.json(await intelligence.getConversationIntelligence(owner, id));
    }),
  );
  router.patch(
    '/followups/:id',
    asyncRoute(async (request, response) => {
      const { status, dueAt } = followupPatchSchema.parse(request.body);
      const [id, owner] = [routeParam(request.params.id), ownerOf(request)];
      const followup = await repository.updateConversationFollowupStatus(owner, id, status, dueAt);
      if (!followup) throw new DomainError('FOLLOWUP_NOT_FOUND', 404, 'Follow-up item not found');
      await repository.audit('conversation.followup.updated', 'followup', id, 'success', { status });
      const { conversationId } = followup;
      const conversation = await repository.getConversation(owner, conversationId);
      if (conversation) publish('conversation.workflow.updated', conversation.accountId, { conversationId });
      response.json(followup);
    }),
  );
  return router;
}
