import type { TradeDocument } from '../../../../shared/documents/document-types.ts';
import type { QuotationRequest } from '../../../../shared/quotation/quotation-request.ts';
import { apiClient } from '../../../api/api-client.ts';
import { isOutcomeUnknown, RepeatableRequest } from '../../../api/repeatable-request.ts';

/** Creates a quotation once, though its answer may get lost. One that was corrected since is another. */
export function quotationMaker(): (request: QuotationRequest, draftId?: string) => Promise<TradeDocument> {
  const creation = new RepeatableRequest();
  return async (request, draftId) => {
    const requestId = creation.idFor(offerOf(request));
    try {
      return await apiClient.createQuotation({ ...request, requestId, draftId });
    } catch (error) {
      if (!isOutcomeUnknown(error)) {
        creation.forget();
        throw error;
      }
      // It bears the name of its request.
      return apiClient.getDocument(requestId).catch(() => {
        throw error;
      });
    }
  };
}

/** All that is asked for: a price that was worked out again, and is the same, has another receipt. */
export const offerOf = (request: QuotationRequest) =>
  JSON.stringify(request, (name, value) => (name === 'exchangeToken' ? undefined : value));
