import type { KnowledgeEntry, StoredCapture } from '../../../shared/knowledge/knowledge.ts';
import type { KnowledgeExport, KnowledgePreview } from '../../../shared/knowledge/knowledge-import.ts';
import type {
  KnowledgeInput,
  KnowledgeMarks,
  knowledgeBatchSchema,
  knowledgeImportSchema,
  knowledgeInputSchema,
  knowledgePatchSchema,
  knowledgeSearchSchema,
  newKnowledgeSchema,
} from '../../../shared/knowledge/knowledge-schema.ts';
import type { Choice, Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

const knowledge = '/v1/knowledge';

export type KnowledgeMark = Choice<KnowledgeMarks>;

export const knowledgeRoutes = {
  knowledge: () => request<KnowledgeEntry[]>(knowledge),
  /** A shared entry's id gives the owner's own version, once there is one. */
  knowledgeEntry: (id: string) => request<KnowledgeEntry>(`${knowledge}/${id}`),
  addKnowledge: (input: InputOf<typeof newKnowledgeSchema>) =>
    request<KnowledgeEntry>(knowledge, withJson('POST', input)),
  saveKnowledge: (input: Merged<KnowledgeInput>, id: string) =>
    request<KnowledgeEntry>(`${knowledge}/${id}`, withJson<typeof knowledgeInputSchema>('PUT', input)),
  patchKnowledge: (id: string, change: KnowledgeMark) =>
    request<KnowledgeEntry>(`${knowledge}/${id}`, withJson<typeof knowledgePatchSchema>('PATCH', change)),
  batchKnowledge: (batch: InputOf<typeof knowledgeBatchSchema>) =>
    request<{ ok: true; entryId?: string }>(`${knowledge}/batch`, withJson('POST', batch)),
  searchKnowledge: (query: string, limit?: number) =>
    request<{ items: KnowledgeEntry[] }>(
      `${knowledge}/search`,
      withJson<typeof knowledgeSearchSchema>('POST', { query, limit }),
    ),

  exportKnowledge: () => request<KnowledgeExport>(`${knowledge}/export`),
  previewKnowledge: (rows: unknown[]) =>
    request<KnowledgePreview>(
      `${knowledge}/import/preview`,
      withJson<typeof knowledgeImportSchema>('POST', { rows }),
    ),
  importKnowledge: (rows: unknown[]) =>
    request<KnowledgeEntry[]>(
      `${knowledge}/import/confirm`,
      withJson<typeof knowledgeImportSchema>('POST', { rows }),
    ),

  knowledgeCapture: (captureId: string) => request<StoredCapture>(`${knowledge}/captures/${captureId}`),
  undoKnowledgeCapture: (captureId: string) =>
    request(`${knowledge}/captures/${captureId}/undo`, { method: 'POST', body: '{}' }),
};
