import type {
  importCancelSchema,
  importConfirmSchema,
  importIdentitySchema,
  importMappingSchema,
} from '../../../shared/history/history-inputs.ts';
import type {
  DuplicatePolicy,
  HistoryImportBatch,
  HistoryImportPreview,
  HistorySyncSummary,
  HistoryTasks,
} from '../../../shared/history/history-records.ts';
import { previewWhatsAppHistory } from '../history-preview.ts';
import { type InputOf, request, withJson } from '../request.ts';

interface HistoryRequested {
  requested: true;
  message: string;
}

const imports = '/v1/imports/whatsapp-text';

/** Earlier chats: asked of the phone, or taken from a file that it exported. */
export const historyRoutes = {
  historyTasks: () => request<HistoryTasks>('/v1/history-tasks'),
  historySync: (accountId: string) =>
    request<HistorySyncSummary | null>(`/v1/accounts/${accountId}/history-sync`),
  requestInitialHistory: (accountId: string) =>
    request<HistoryRequested>(`/v1/accounts/${accountId}/history-sync`, { method: 'POST' }),
  requestEarlierHistory: (conversationId: string) =>
    request<HistoryRequested>(`/v1/conversations/${conversationId}/history-sync`, { method: 'POST' }),
  cancelHistorySync: (accountId: string) =>
    request<HistorySyncSummary | null>(`/v1/accounts/${accountId}/history-sync/cancel`, { method: 'POST' }),

  previewWhatsAppHistory,
  historyImportBatches: () => request<HistoryImportBatch[]>(`${imports}/batches`),
  /** `selfName` is the participant who is the user, or null when the file holds none of their messages. */
  identifyWhatsAppHistory: (previewId: string, selfName: string | null, signal?: AbortSignal) =>
    request<HistoryImportPreview>(`${imports}/identity`, {
      ...withJson<typeof importIdentitySchema>('POST', { previewId, selfName }),
      ...(signal && { signal }),
    }),
  /** Without a target the import makes a conversation of its own. */
  mapWhatsAppHistory: (
    previewId: string,
    targetConversationId: string | null,
    duplicatePolicy?: DuplicatePolicy,
  ) =>
    request<HistoryImportPreview>(
      `${imports}/mapping`,
      withJson<typeof importMappingSchema>('POST', { previewId, targetConversationId, duplicatePolicy }),
    ),
  importWhatsAppHistory: (input: InputOf<typeof importConfirmSchema>, signal: AbortSignal) =>
    request<HistoryImportBatch>(imports, { ...withJson('POST', input), signal }),
  cancelWhatsAppHistory: (previewId: string) =>
    request<{ cancelled: true }>(
      `${imports}/cancel`,
      withJson<typeof importCancelSchema>('POST', { previewId }),
    ),
};
