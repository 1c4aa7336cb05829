import type { Conversation } from '../types.ts';

type Addressed = Pick<Conversation, 'providerConversationId'>;

export function isImportedChat({ providerConversationId }: Addressed): boolean {
  return providerConversationId.startsWith('imported-file:');
}

/** Begins what stands in the place of an address whose number belongs to another contact now. */
export const formerAddress = 'former:';

/** Why a chat is there to be read only. Nothing for one that has an address. */
export function readOnlyNote(chat: Addressed): string | undefined {
  if (isImportedChat(chat)) {
    return '这是导入的聊天记录，不能直接发送。请点“新建聊天”，添加客户的 WhatsApp 号码后在新会话中发送。';
  }
  if (chat.providerConversationId.startsWith(formerAddress)) {
    return '这个号码现在属于另一位联系人，这里只保留以前的聊天。请点“新建聊天”，用客户现在的号码发送。';
  }
  return undefined;
}
