import type { Conversation } from '../types.ts';

/** What is shown of a chat where one is chosen among all of them. */
export type ConversationChoice = Pick<
  Conversation,
  | 'id'
  | 'accountId'
  | 'contactId'
  | 'providerConversationId'
  | 'contactName'
  | 'contactPhone'
  | 'hiddenAt'
  | 'archivedAt'
>;
