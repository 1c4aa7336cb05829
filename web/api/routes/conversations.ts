import type {
  ConversationListAction,
  WorkflowPatch,
} from '../../../shared/conversations/conversation-inputs.ts';
import type { Conversation, ConversationView, Message } from '../../../shared/types.ts';
import { request, withJson } from '../request.ts';

export const conversationRoutes = {
  conversations: (accountId?: string, view: ConversationView = 'active') => {
    const account = accountId ? `&accountId=${encodeURIComponent(accountId)}` : '';
    return request<Conversation[]>(`/v1/conversations?view=${view}${account}`);
  },
  conversationListAction: (id: string, action: ConversationListAction) =>
    request<Conversation>(`/v1/conversations/${id}/list`, withJson('PATCH', { action })),
  removeConversationRecord: (id: string) => request(`/v1/conversations/${id}`, { method: 'DELETE' }),
  readMessages: (id: string, messageIds: string[]) =>
    request<{ ok: true }>(`/v1/conversations/${id}/read`, withJson('POST', { messageIds })),
  messages: (id: string) => request<Message[]>(`/v1/conversations/${id}/messages`),
  updateConversationWorkflow: (id: string, input: WorkflowPatch) =>
    request<{ workflow: Pick<Conversation, 'nextAction' | 'dueAt' | 'nextActionStatus'> }>(
      `/v1/conversations/${id}/intelligence`,
      withJson('PATCH', input),
    ),
};
