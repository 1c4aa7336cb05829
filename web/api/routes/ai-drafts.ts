import type { AiDraftSnapshot, AiDraftStats } from '../../../shared/ai-drafts/draft.ts';
import type {
  draftPreferenceSchema,
  generateDraftSchema,
  insertDraftSchema,
} from '../../../shared/ai-drafts/draft-schema.ts';
import type { KnowledgeCapture } from '../../../shared/knowledge/knowledge.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

const draftOf = (conversationId: string) => `/v1/conversations/${conversationId}/ai-draft`;

export const aiDraftRoutes = {
  aiDraft: (conversationId: string) => request<AiDraftSnapshot>(draftOf(conversationId)),
  /** Is answered when the draft is there. */
  generateAiDraft: (conversationId: string, signal: AbortSignal) =>
    request<AiDraftSnapshot>(draftOf(conversationId), {
      ...withJson<typeof generateDraftSchema>('POST', { trigger: 'manual' }),
      signal,
    }),
  cancelAiDraft: (conversationId: string) =>
    request<AiDraftSnapshot>(`${draftOf(conversationId)}/cancel`, { method: 'POST', body: '{}' }),
  saveDraftPreference: (conversationId: string, preference: Merged<InputOf<typeof draftPreferenceSchema>>) =>
    request<AiDraftSnapshot>(`${draftOf(conversationId)}/preferences`, withJson('PATCH', preference)),
  insertAiDraft: (conversationId: string, runId: string, input: InputOf<typeof insertDraftSchema>) =>
    request<{ capture: KnowledgeCapture | null }>(
      `${draftOf(conversationId)}/${runId}/insert`,
      withJson('POST', input),
    ),
  aiDraftStats: () => request<AiDraftStats>('/v1/ai/draft-stats'),
};
