import type { Conversation } from '../types.ts';

/** A chat from an export has no address: it is there to be read. */
export function isImportedChat({ providerConversationId }: Pick<Conversation, 'providerConversationId'>) {
  return providerConversationId.startsWith('imported-file:');
}

export const importedChatNote =
  '这是导入的聊天记录，不能直接发送。请点“新建聊天”，添加客户的 WhatsApp 号码后在新会话中发送。';
