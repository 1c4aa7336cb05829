import type {
  receptionApprovalSchema,
  receptionPauseSchema,
} from '../../../shared/reception/reception-inputs.ts';
import type {
  ReceptionConversationState,
  ReceptionJob,
  ReceptionOverview,
} from '../../../shared/reception/reception-records.ts';
import type { ReceptionSettings, receptionInputSchema } from '../../../shared/reception/settings-schema.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

export const receptionRoutes = {
  reception: () => request<ReceptionOverview>('/v1/reception'),
  /** The same of one chat. */
  chatReception: (conversationId: string) =>
    request<ReceptionOverview>(`/v1/reception?conversationId=${conversationId}`),
  saveReception: (input: Merged<InputOf<typeof receptionInputSchema>>) =>
    request<ReceptionSettings>('/v1/reception/settings', withJson('PUT', input)),
  /** Is answered when the reply has left. Asked again, it would only say that nothing is left to confirm. */
  approveReception: ({ id, reply }: Pick<ReceptionJob, 'id' | 'reply'>) =>
    request<ReceptionJob>(
      `/v1/reception/jobs/${id}/approve`,
      withJson<typeof receptionApprovalSchema>('POST', { reply }),
    ),
  receptionState: (conversationId: string) =>
    request<ReceptionConversationState>(`/v1/conversations/${conversationId}/reception`),
  pauseReception: (conversationId: string, paused: boolean) =>
    request<ReceptionConversationState>(
      `/v1/conversations/${conversationId}/reception`,
      withJson<typeof receptionPauseSchema>('PATCH', { paused }),
    ),
};
