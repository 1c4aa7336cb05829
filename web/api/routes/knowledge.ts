import type { KnowledgeBatch, KnowledgeEntry, StoredCapture } from '../../../shared/knowledge/knowledge.ts';
import type { KnowledgeExport, KnowledgePreview } from '../../../shared/knowledge/knowledge-import.ts';
import type { KnowledgeInput } from '../../../shared/knowledge/knowledge-schema.ts';
import { request, withJson } from '../request.ts';

const knowledge = '/v1/knowledge';

export const knowledgeRoutes = {
  knowledge: () => request<KnowledgeEntry[]>(knowledge),
  /** A shared entry's id gives the owner's own version, once there is one. */
  knowledgeEntry: (id: string) => request<KnowledgeEntry>(`${knowledge}/${id}`),
  /** Without an id it is a new one. */
  saveKnowledge: (input: KnowledgeInput, id?: string) =>
    id
      ? request<KnowledgeEntry>(`${knowledge}/${id}`, withJson('PUT', input))
      : request<KnowledgeEntry>(knowledge, withJson('POST', input)),
  patchKnowledge: (id: string, changes: Partial<Pick<KnowledgeEntry, 'active' | 'favorite'>>) =>
    request<KnowledgeEntry>(`${knowledge}/${id}`, withJson('PATCH', changes)),
  batchKnowledge: (batch: KnowledgeBatch) =>
    request<{ ok: true; entryId?: string }>(`${knowledge}/batch`, withJson('POST', batch)),
  searchKnowledge: (query: string, limit?: number) =>
    request<{ items: KnowledgeEntry[] }>(`${knowledge}/search`, withJson('POST', { query, limit })),

  exportKnowledge: () => request<KnowledgeExport>(`${knowledge}/export`),
  previewKnowledge: (rows: readonly unknown[]) =>
    request<KnowledgePreview>(`${knowledge}/import/preview`, withJson('POST', { rows })),
  importKnowledge: (rows: readonly unknown[]) =>
    request<KnowledgeEntry[]>(`${knowledge}/import/confirm`, withJson('POST', { rows })),

  knowledgeCapture: (captureId: string) => request<StoredCapture>(`${knowledge}/captures/${captureId}`),
  undoKnowledgeCapture: (captureId: string) =>
    request(`${knowledge}/captures/${captureId}/undo`, withJson('POST', {})),
};
