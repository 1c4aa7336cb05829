import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import type {
  draftReplacementSchema,
  QuotationDraft,
  quotationDraftInputSchema,
} from '../../../shared/quotation/quotation-draft.ts';
import type {
  quotationRequestSchema,
  ReopenedQuotation,
} from '../../../shared/quotation/quotation-request.ts';
import { type InputOf, request, withJson } from '../request.ts';

const documents = '/v1/workbench/documents';
const drafts = '/v1/workbench/quotation-drafts';

export const quotationRoutes = {
  /** The newest first; without a conversation those of all. */
  quotationDrafts: (conversationId?: string) =>
    request<QuotationDraft[]>(
      conversationId ? `${drafts}?${new URLSearchParams({ conversationId })}` : drafts,
    ),
  quotationDraft: (id: string) => request<QuotationDraft>(`${drafts}/${id}`),
  /**
   * Without a saved one a new draft. Repeated with the same `createId` it gives the one that the first request made,
   * whatever the draft holds by now: compare, and save again.
   */
  saveQuotationDraft: (
    draft: InputOf<typeof quotationDraftInputSchema>,
    saved?: Pick<QuotationDraft, 'id' | 'revision'>,
    createId?: string,
  ) =>
    saved
      ? request<QuotationDraft>(
          `${drafts}/${saved.id}`,
          withJson<typeof draftReplacementSchema>('PUT', { draft, revision: saved.revision }),
        )
      : request<QuotationDraft>(drafts, {
          ...withJson('POST', draft),
          ...(createId && { headers: { 'x-draft-create-id': createId } }),
        }),
  deleteQuotationDraft: (id: string) => request(`${drafts}/${id}`, { method: 'DELETE' }),

  /** Prices every line again, and refuses if a confirmed price no longer holds. */
  createQuotation: (input: InputOf<typeof quotationRequestSchema>) =>
    request<TradeDocument>(`${documents}/from-products`, withJson('POST', input)),
  reopenQuotation: (documentId: string) =>
    request<ReopenedQuotation>(`${documents}/${documentId}/quotation-input`),
};
