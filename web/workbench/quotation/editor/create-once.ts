import type { TradeDocument } from '../../../../shared/documents/document-types.ts';
import type { QuotationRequest } from '../../../../shared/quotation/quotation-request.ts';
import { apiClient } from '../../../api/api-client.ts';
import { isOutcomeUnknown } from '../../../api/repeatable-request.ts';

/** Clocks of page and server differ a little. */
const LEEWAY_MS = 60_000;

/**
 * Creates a quotation once though its answer may get lost. The request has no name that the server would know again, so
 * a quotation of the same customer that says the same and is just as old is taken for it.
 */
export function quotationMaker(): (request: QuotationRequest) => Promise<TradeDocument> {
  let unanswered: { text: string; since: number } | undefined;

  return async (request) => {
    const text = JSON.stringify(request);
    if (unanswered?.text === text) {
      const made = await madeSince(unanswered.since, request);
      if (made) return made;
    }
    const since = Date.now();
    try {
      return await apiClient.createQuotation(request);
    } catch (error) {
      if (!isOutcomeUnknown(error)) throw error;
      unanswered = { text, since: unanswered?.text === text ? unanswered.since : since };
      const made = await madeSince(since, request).catch(() => undefined);
      if (made) return made;
      throw error;
    }
  };
}

async function madeSince(since: number, request: QuotationRequest): Promise<TradeDocument | undefined> {
  const { conversationId, lines } = request;
  const quotations = await apiClient.documents({ conversationId, type: 'QUOTATION' });
  const wanted = lines.map(({ productId, qty, confirmation }) => [productId, qty, confirmation.quotedPrice]);
  return quotations.find(
    ({ createdAt, payload }) =>
      Date.parse(createdAt) > since - LEEWAY_MS &&
      JSON.stringify(payload.lines.map((line) => [line.productId, line.quantity, line.unitPrice])) ===
        JSON.stringify(wanted),
  );
}
