import type { Request } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { routeParam } from '../../http/route.ts';

/** The caller's conversation that the path names; with an account, only if it is that account's. */
export async function ownedConversation(
  repository: Pick<Repository, 'getConversation'>,
  request: Request,
  accountId?: string,
): Promise<Conversation> {
  const conversation = await repository.getConversation(ownerOf(request), routeParam(request.params.id));
  if (!conversation || (accountId !== undefined && conversation.accountId !== accountId)) {
    throw new DomainError('CONVERSATION_NOT_FOUND', 404, 'Conversation not found');
  }
  return conversation;
}
