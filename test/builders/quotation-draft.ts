import { emptyPricingWorkbenchState } from '../../shared/quotation/pricing-state.ts';
import type { QuotationDraftInput } from '../../shared/quotation/quotation-draft.ts';

export function draftInput(given: Partial<QuotationDraftInput> = {}): QuotationDraftInput {
  return {
    title: '水泵报价',
    conversationId: null,
    currency: 'USD',
    language: 'en',
    deliveryPlace: 'originPort',
    destination: '',
    lines: [],
    ...given,
  };
}

export const draftLine = (productId: string, qty = 100) => ({
  productId,
  qty,
  pricing: emptyPricingWorkbenchState(),
});
