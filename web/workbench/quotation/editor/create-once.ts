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
  /** By what they offer: since when they may exist. */
  const unanswered = new Map<string, number>();

  return async (request) => {
    const offer = offerOf(request);
    const since = unanswered.get(offer) ?? Date.now();
    if (unanswered.has(offer)) {
      const made = await madeSince(since, request);
      if (made) return made;
    }
    try {
      return await apiClient.createQuotation(request);
    } catch (error) {
      if (!isOutcomeUnknown(error)) throw error;
      unanswered.set(offer, since);
      const made = await madeSince(since, request).catch(() => undefined);
      if (made) return made;
      throw error;
    }
  };
}

function offerOf({ conversationId, currency, lines }: QuotationRequest): string {
  const offered = lines.map(({ productId, qty, confirmation }) => [productId, qty, confirmation.quotedPrice]);
  return JSON.stringify([conversationId, currency, offered]);
}

async function madeSince(since: number, request: QuotationRequest): Promise<TradeDocument | undefined> {
  const { conversationId } = request;
  const quotations = await apiClient.documents({ conversationId, type: 'QUOTATION' });
  return quotations.find(({ createdAt, payload }) => {
    const offered = payload.lines.map((line) => [line.productId, line.quantity, line.unitPrice]);
    const offer = JSON.stringify([conversationId, payload.currency, offered]);
    return Date.parse(createdAt) > since - LEEWAY_MS && offer === offerOf(request);
  });
}
