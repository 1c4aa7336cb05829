import type { ConversationChoice } from '../../../shared/conversations/conversation-choice.ts';
import type {
  ConversationListAction,
  conversationListChangeSchema,
  readMarksSchema,
  WorkflowPatch,
  workflowPatchSchema,
} from '../../../shared/conversations/conversation-inputs.ts';
import type {
  AnalysisResult,
  ConversationIntelligence,
} from '../../../shared/intelligence/conversation-analysis.ts';
import type { traitFeedbackSchema } from '../../../shared/intelligence/intelligence-inputs.ts';
import type { Conversation, ConversationView, Message } from '../../../shared/types.ts';
import type { Choice, Merged } from '../../editing/merge-changes.ts';
import { type FreshInputOf, request, withJson } from '../request.ts';

const intelligenceOf = (conversationId: string) => `/v1/conversations/${conversationId}/intelligence`;

export const conversationRoutes = {
  conversations: (accountId?: string, view: ConversationView = 'active') => {
    const account = accountId ? `&accountId=${encodeURIComponent(accountId)}` : '';
    return request<Conversation[]>(`/v1/conversations?view=${view}${account}`);
  },
  conversationChoices: () => request<ConversationChoice[]>('/v1/conversation-choices'),
  conversationListAction: (id: string, action: ConversationListAction, lastInboundAt?: string | null) =>
    request<Conversation>(
      `/v1/conversations/${id}/list`,
      withJson<typeof conversationListChangeSchema>('PATCH', { action, lastInboundAt }),
    ),
  removeConversationRecord: (id: string) => request(`/v1/conversations/${id}`, { method: 'DELETE' }),
  readMessages: (id: string, messageIds: string[]) =>
    request<{ ok: true }>(
      `/v1/conversations/${id}/read`,
      withJson<typeof readMarksSchema>('POST', { messageIds }),
    ),
  messages: (id: string) => request<Message[]>(`/v1/conversations/${id}/messages`),
  newestMessages: (id: string) => request<Message[]>(`/v1/conversations/${id}/messages?part=newest`),
  conversationIntelligence: (id: string) => request<ConversationIntelligence>(intelligenceOf(id)),
  updateConversationWorkflow: (
    id: string,
    change: Merged<WorkflowPatch> | Choice<WorkflowPatch, 'nextActionStatus'>,
  ) =>
    request<ConversationIntelligence>(
      intelligenceOf(id),
      withJson<typeof workflowPatchSchema>('PATCH', change),
    ),
  analyzeConversation: (id: string) =>
    request<AnalysisResult>(`${intelligenceOf(id)}/analyze`, { method: 'POST' }),
  saveTraitFeedback: (id: string, input: FreshInputOf<typeof traitFeedbackSchema>) =>
    request<ConversationIntelligence>(
      `${intelligenceOf(id)}/feedback`,
      withJson<typeof traitFeedbackSchema>('PUT', input),
    ),
  deleteTraitFeedback: (id: string, traitKey: string) =>
    request<ConversationIntelligence>(`${intelligenceOf(id)}/feedback/${encodeURIComponent(traitKey)}`, {
      method: 'DELETE',
    }),
};
