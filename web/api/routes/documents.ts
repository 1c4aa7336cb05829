import type {
  DocumentSettings,
  documentDefaultsPatchSchema,
  documentDefaultsSchema,
} from '../../../shared/documents/document-defaults.ts';
import type {
  conversionPreviewSchema,
  conversionSchema,
  documentSendSchema,
  notSentSchema,
  pricingReviewSchema,
  revisionSchema,
} from '../../../shared/documents/document-inputs.ts';
import type { DocumentParty, DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type {
  ConvertedType,
  DocumentFilter,
  DocumentProduct,
  DocumentType,
  DueQuotations,
  ListedDocument,
  TradeDocument,
} from '../../../shared/documents/document-types.ts';
import type { OutdatedFacts } from '../../../shared/documents/outdated-facts.ts';
import type { EditConfirmation, PricingReviewSummary } from '../../../shared/documents/pricing-review.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { apiRoot, request, withJson } from '../request.ts';

const documents = '/v1/workbench/documents';

export const documentRoutes = {
  /** All that they say. Lists ask for less. */
  documents: (filter: DocumentFilter) => request<TradeDocument[]>(`${documents}?${asked(filter)}`),
  listedDocuments: (filter: DocumentFilter) =>
    request<ListedDocument[]>(`${documents}?${asked({ ...filter, view: 'list' })}`),
  dueQuotations: () => request<DueQuotations>(`${documents}/due`),
  getDocument: (id: string) => request<TradeDocument>(`${documents}/${id}`),
  /** Only lists answer with those that were deleted. */
  async deletedDocument({ id, rootId }: Pick<TradeDocument, 'id' | 'rootId'>): Promise<TradeDocument> {
    const family = await documentRoutes.documents({ rootId, deleted: true });
    return family.find((document) => document.id === id) ?? documentRoutes.getDocument(id);
  },
  documentVersions: (id: string) => request<TradeDocument[]>(`${documents}/${id}/versions`),
  outdatedFacts: (id: string) => request<OutdatedFacts>(`${documents}/${id}/outdated`),
  documentProducts: () => request<DocumentProduct[]>(`${documents}/products`),

  /** Whom a new document for the chat names. */
  documentBuyer: (conversationId: string) =>
    request<DocumentParty>(`${documents}/buyer?${new URLSearchParams({ conversationId })}`),

  documentDefaults: () => request<DocumentSettings>(`${documents}/defaults`),
  /** With the settings that the user started from only what has changed is written, and refused if others changed it. */
  saveDocumentDefaults: (value: Merged<DocumentSettings>, expected?: DocumentSettings) =>
    request<DocumentSettings>(
      `${documents}/defaults`,
      expected
        ? withJson<typeof documentDefaultsPatchSchema>('PATCH', changedSettings(value, expected))
        : withJson<typeof documentDefaultsSchema>('PUT', value),
    ),

  /** What a document would say as one of another type. */
  documentConversion: (id: string, type: ConvertedType) =>
    request<{ type: DocumentType; payload: DocumentPayload }>(
      `${documents}/${id}/convert-preview`,
      withJson<typeof conversionPreviewSchema>('POST', { type }),
    ),
  /** Repeated with the same `requestId` it makes no second document. */
  convertDocument: (
    id: string,
    type: ConvertedType,
    payload: DocumentPayload,
    confirmation: EditConfirmation | undefined,
    requestId: string,
  ) =>
    request<TradeDocument>(
      `${documents}/${id}/convert`,
      withJson<typeof conversionSchema>('POST', {
        type,
        payload,
        requestId,
        ...(confirmation && { confirmation }),
      }),
    ),
  /** What an edit does to the prices. */
  documentPricingReview: (id: string, payload: DocumentPayload) =>
    request<PricingReviewSummary>(
      `${documents}/${id}/pricing-review`,
      withJson<typeof pricingReviewSchema>('POST', { payload }),
    ),
  reviseDocument: (id: string, payload: DocumentPayload, confirmation?: EditConfirmation) =>
    request<TradeDocument>(
      `${documents}/${id}/revise`,
      withJson<typeof revisionSchema>('POST', { payload, ...(confirmation && { confirmation }) }),
    ),
  copyDocument: (id: string) => request<TradeDocument>(`${documents}/${id}/copy`, { method: 'POST' }),
  renewDocument: (id: string) =>
    request<TradeDocument>(`${documents}/${id}/renew`, { method: 'POST', body: '{}' }),
  /** A new revision, in the chat with the number that the customer has now. */
  readdressDocument: (id: string) =>
    request<TradeDocument>(`${documents}/${id}/readdress`, { method: 'POST' }),
  voidDocument: (id: string) => request<TradeDocument>(`${documents}/${id}/void`, { method: 'POST' }),
  deleteDocument: (id: string) => request<TradeDocument>(`${documents}/${id}`, { method: 'DELETE' }),
  restoreDocument: (id: string) => request<TradeDocument>(`${documents}/${id}/restore`, { method: 'POST' }),

  /** Answered when the send has settled, however long the queue takes. */
  sendDocument: (id: string) =>
    request<TradeDocument>(
      `${documents}/${id}/send`,
      withJson<typeof documentSendSchema>('POST', { confirmed: true }),
    ),
  verifyDocumentNotSent: (id: string, note: string) =>
    request<TradeDocument>(
      `${documents}/${id}/verify-not-sent`,
      withJson<typeof notSentSchema>('POST', { confirmed: true, note }),
    ),
  documentPdfUrl: (id: string) => `${apiRoot}${documents}/${id}/pdf`,
  documentXlsxUrl: (id: string) => `${apiRoot}${documents}/${id}/xlsx`,
};

/** Of a filter, only what is set counts. */
function asked(filter: DocumentFilter & { view?: 'list' }): URLSearchParams {
  const given = Object.entries(filter).filter(([, value]) => value);
  return new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
}

function changedSettings(value: DocumentSettings, expected: DocumentSettings) {
  const changed = (Object.keys(value) as (keyof DocumentSettings)[]).filter(
    (key) => JSON.stringify(value[key]) !== JSON.stringify(expected[key]),
  );
  const some = (settings: DocumentSettings) => Object.fromEntries(changed.map((key) => [key, settings[key]]));
  return { changes: some(value), expected: some(expected) };
}
