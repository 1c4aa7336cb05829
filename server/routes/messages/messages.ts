import { Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  messageSchema,
  revocationSchema,
  templateMessageSchema,
} from '../../../shared/messages/message-inputs.ts';
import type { AiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
import { type AccountCheck, ownedAccount } from '../accounts/owned-account.ts';
import { ownedConversation } from './owned-conversation.ts';

export function messageRoutes(
  needs: {
    repository: Repository;
    channels: Pick<ProviderManager, 'sendMessage' | 'sendTemplateMessage' | 'revokeMessage'>;
    drafts: Pick<AiDraftRepository, 'validRun'>;
  } & AccountCheck,
): Router {
  const { repository, channels, drafts } = needs;
  const router = Router();
  router.post(
    '/conversations/:id/messages',
    asyncRoute(async (request, response) => {
      const { accountId, ...message } = messageSchema.parse(request.body);
      const conversation = await ownedConversation(repository, request);
      if (conversation.accountId !== accountId) {
        const message = 'Selected account does not own this conversation';
        throw new DomainError('ACCOUNT_MISMATCH', 409, message);
      }
      const conversationId = conversation.id;
      if (message.aiDraftRunId) {
        await drafts.validRun(ownerOf(request), conversationId, message.aiDraftRunId);
      }
      response.status(201).json(await channels.sendMessage({ ...message, accountId, conversationId }));
    }),
  );
  router.post(
    '/conversations/:id/template-messages',
    asyncRoute(async (request, response) => {
      const template = templateMessageSchema.parse(request.body);
      const { id: conversationId } = await ownedConversation(repository, request, template.accountId);
      response.status(201).json(await channels.sendTemplateMessage({ ...template, conversationId }));
    }),
  );
  router.post(
    '/messages/:id/revoke',
    asyncRoute(async (request, response) => {
      const { accountId } = revocationSchema.parse(request.body);
      await ownedAccount(needs, request, accountId);
      const message = await repository.getMessage(ownerOf(request), routeParam(request.params.id));
      if (message?.accountId !== accountId) {
        throw new DomainError('MESSAGE_NOT_FOUND', 404, 'Message not found');
      }
      const revoked = await channels.revokeMessage(accountId, message.id);
      await repository.audit('message.revoked', 'message', revoked.id, 'success', { accountId });
      response.json(revoked);
    }),
  );
  return router;
}
