import { Router } from 'express';
import {
  conversationListChangeSchema,
  conversationViewSchema,
  messagePartSchema,
  readMarksSchema,
} from '../../shared/conversations/conversation-inputs.ts';
import { DomainError } from '../../shared/domain-error.ts';
import type { PublishEvent } from '../../shared/realtime-event.ts';
import type { bindStores } from '../db/bind-stores.ts';
import type { conversationChoices } from '../db/conversations/conversation-choices.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute, routeParam } from '../http/route.ts';
import {
  type ConversationRemovalNeeds,
  removeConversation,
} from '../services/conversations/remove-conversation.ts';
import { type AccountCheck, accountFilter } from './accounts/owned-account.ts';
import { ownedConversation } from './messages/owned-conversation.ts';

type Choices = ReturnType<typeof bindStores<[typeof conversationChoices]>>;

export function conversationRoutes(
  needs: ConversationRemovalNeeds & AccountCheck & { publish: PublishEvent; choices: Choices },
): Router {
  const { repository, publish, choices } = needs;
  const router = Router();
  router.get(
    '/conversations',
    asyncRoute(async (request, response) => {
      const accountId = await accountFilter(needs, request);
      const view = conversationViewSchema.parse(request.query.view);
      response.json(await repository.listConversations(ownerOf(request), accountId, view));
    }),
  );
  router.get(
    '/conversation-choices',
    asyncRoute(async (request, response) => {
      response.json(await choices.listConversationChoices(ownerOf(request)));
    }),
  );
  router.patch(
    '/conversations/:id/list',
    asyncRoute(async (request, response) => {
      const { action, lastInboundAt } = conversationListChangeSchema.parse(request.body);
      const id = routeParam(request.params.id);
      const owner = ownerOf(request);
      const conversation = await repository.changeConversationList(owner, id, action, lastInboundAt);
      if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '没有找到这条会话');
      publish('conversation.list.updated', conversation.accountId, conversation);
      response.json(conversation);
    }),
  );
  router.delete(
    '/conversations/:id',
    asyncRoute(async (request, response) => {
      const { id, accountId } = await removeConversation(
        needs,
        ownerOf(request),
        routeParam(request.params.id),
      );
      publish('conversation.list.updated', accountId, { id, removed: true });
      response.status(204).end();
    }),
  );
  router.post(
    '/conversations/:id/read',
    asyncRoute(async (request, response) => {
      const { messageIds } = readMarksSchema.parse(request.body);
      const id = routeParam(request.params.id);
      const owner = ownerOf(request);
      const before = await repository.getConversation(owner, id);
      if (!before) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '会话不存在');
      await repository.markConversationRead(owner, id, messageIds);
      const conversation = await repository.getConversation(owner, id);
      if (conversation && conversation.unreadCount !== before.unreadCount) {
        publish('conversation.list.updated', conversation.accountId, conversation);
      }
      response.json({ ok: true });
    }),
  );
  router.get(
    '/conversations/:id/messages',
    asyncRoute(async (request, response) => {
      const part = messagePartSchema.parse(request.query.part);
      const { id } = await ownedConversation(repository, request);
      const read = part === 'newest' ? repository.newestMessages : repository.listMessages;
      response.json(await read(ownerOf(request), id));
    }),
  );
  return router;
}
