import { DomainError } from '../domain-error.ts';
import type { Account, Conversation } from '../types.ts';

/**
 * Until when WhatsApp takes nothing of the account for this chat. It locks those out for a while that write to too many
 * strangers; who has written to the account, since a given time, can always be answered.
 */
export function newChatLock(
  { newChatsLockedUntil }: Pick<Account, 'newChatsLockedUntil'>,
  { lastInboundAt }: Pick<Conversation, 'lastInboundAt'>,
  since = '',
): string | null {
  return (lastInboundAt ?? '') > since ? null : newChatsLockedUntil;
}

export function newChatsLocked(): DomainError {
  return new DomainError('NEW_CHATS_LOCKED', 409, 'WhatsApp 暂时限制此账号联系新客户，解除后可重试');
}

/** WhatsApp took it for a first message to a stranger. A few more of these get the account locked. */
export function strangerRefused(): DomainError {
  const message = 'WhatsApp 未接受这条消息；请等对方来信后再发，反复重试会使账号受限';
  return new DomainError('STRANGER_REFUSED', 422, message);
}
