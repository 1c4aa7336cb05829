import type { Currency } from '../../../shared/currencies.ts';
import type { CostItem } from '../../../shared/pricing/landed-cost.ts';
import type { QuoteFreight } from '../../../shared/pricing/owner-quote.ts';
import type { shipmentPacking } from '../../../shared/pricing/packing.ts';
import type { PriceDecision } from '../../../shared/pricing/price-decision.ts';
import type { PricedProduct } from '../../../shared/pricing/quote-basis.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { shipmentFeeFields } from '../../../shared/pricing/typed-fees.ts';
import { roundFixed } from '../../../shared/rounding.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import type { DocumentDetails } from '../../db/documents/document-rows.ts';

/** How the price of one line came about: enough to work it out again without asking what things cost today. */
export interface PricingDecision extends PriceDecision {
  productId: string;
  quantity: number;
  currency: Currency;
  /** As the owner confirmed it, with the amounts of the whole shipment. */
  inputCalculation: LandedQuoteRequest;
  /** As it was priced, with this line's shares of them. */
  calculation: LandedQuoteRequest;
  costItems: CostItem[];
  freightSnapshot: QuoteFreight;
  productSnapshot: PricedProduct;
  businessSnapshot: BusinessPricing;
  /** From the currency of the costs to that of the document. */
  exchangeRate: number;
}

/** One as it may have been stored long ago. */
export type StoredDecision = Partial<PricingDecision>;

/** By line. Documents that were not made of products have none. */
export function storedDecisions({ pricingDecisions }: DocumentDetails): StoredDecision[] {
  return Array.isArray(pricingDecisions) ? pricingDecisions.map((decision) => decision ?? {}) : [];
}

/** Turns a line's shares of the shipment's costs into those costs, so that they are not shared a second time. */
export function wholeShipment(request: LandedQuoteRequest): LandedQuoteRequest {
  const whole = { ...request };
  const lines = (request.shipmentQty ?? request.qty) / request.qty;
  for (const field of shipmentFeeFields) {
    const share = request[field];
    // Eight decimals drop only what binary numbers add.
    if (share !== undefined) whole[field] = roundFixed(share * lines, 8);
  }
  return whole;
}

/** All lines of a quotation travel together and share its freight. */
export type Shipment = Pick<ReturnType<typeof shipmentPacking>, 'totalCbm' | 'totalKg'> & {
  quantity: number;
};

/** A line as a part of the shipment. Volume and weight that were typed go before those of the packing. */
export function inShipment(
  calculation: LandedQuoteRequest,
  { quantity, totalCbm, totalKg }: Shipment,
): LandedQuoteRequest {
  const { freight } = withoutPackingTotals(calculation);
  return {
    ...calculation,
    shipmentQty: quantity,
    ...(freight && { freight: { ...(totalCbm && { totalCbm }), ...(totalKg && { totalKg }), ...freight } }),
  };
}

/** What the page worked out of the packing is worked out anew: cartons may have been corrected, and lines have gone. */
export function withoutPackingTotals(request: LandedQuoteRequest): LandedQuoteRequest {
  if (request.freightTotalsMode !== 'automatic' || !request.freight) return request;
  const { totalCbm: _, totalKg: __, ...freight } = request.freight;
  return { ...request, freight };
}
