import type { ConversationChoice } from '../../../../shared/conversations/conversation-choice.ts';
import { readOnlyNote } from '../../../../shared/conversations/read-only-chat.ts';
import type { Work } from './working-state.ts';

/** Where the customer of a chat can be written to: their earlier number may be somebody else's by now. */
export function presentChat(
  chats: readonly ConversationChoice[],
  chat: ConversationChoice,
): ConversationChoice | undefined {
  if (!readOnlyNote(chat)) return chat;
  return chats.find((other) => other.contactId === chat.contactId && !readOnlyNote(other));
}

/** A draft or an older quotation, to the customer's present number. Whoever else was named as the buyer stays. */
export function withPresentChat(work: Work, chats: readonly ConversationChoice[]): Work {
  const former = chats.find(({ id }) => id === work.conversationId);
  if (!former || !readOnlyNote(former)) return work;
  const { id: conversationId, contactPhone: contact } = presentChat(chats, former) ?? former;
  const { buyer, buyerMode } = work.terms;
  if (!buyer) return { ...work, conversationId };
  const isCustomer = buyerMode !== 'designated' && buyer.contact === former.contactPhone;
  const terms = {
    ...work.terms,
    buyer: isCustomer ? { ...buyer, contact } : buyer,
    buyerSourceConversationId: conversationId,
  };
  return { ...work, conversationId, terms };
}
