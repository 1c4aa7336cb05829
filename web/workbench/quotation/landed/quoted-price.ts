import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import type { ProductInput } from '../../../../shared/products/product.ts';
import type { PriceLevel } from '../../../../shared/quotation/pricing-state.ts';

// When the price of a line gives way to another. One that was worked out follows whatever it rests on. One that the user
// typed or agreed on stays until they have the line priced for something else.

/** What a line is priced for. */
export interface PriceSubject {
  figures: string;
  /** With the names of places, and the product as it is typed: both may cost something or nothing. */
  whole: string;
}

/** Beside the figures, for the customer to read. */
const remarks = ['packagingDescription', 'leadTime', 'customerRebate'];
const places = ['origin', 'destination', 'originPort', 'destinationPort', 'deliveryDestination'];

export function priceSubject(
  request: LandedQuoteRequest,
  product: ProductInput | undefined,
  hasTypedTotals: boolean,
): PriceSubject {
  // What travels with the line is decided in other lines.
  const ofShipment = ['shipmentQty', ...(hasTypedTotals ? [] : ['totalCbm', 'totalKg'])];
  const without = (fields: string[]) =>
    JSON.stringify(request, (field, value) => (fields.includes(field) ? undefined : value));
  const others = [...remarks, ...ofShipment];
  return {
    figures: without([...others, ...places]),
    whole: without(others) + JSON.stringify(product),
  };
}

interface Priced {
  subject: PriceSubject;
  quote?: ReceiptedQuote | undefined;
}

/** Whether the user asks for another price, or only wrote something that costs nothing. */
export function isPricedAnew(last: Priced, { subject, quote }: Required<Priced>): boolean {
  if (last.subject.figures !== subject.figures) return true;
  if (last.subject.whole === subject.whole) return false;
  return !last.quote || !quote || priceAt(last.quote, 'suggested') !== priceAt(quote, 'suggested');
}

export function priceAt({ tiers, customTier }: ReceiptedQuote, level: PriceLevel): number {
  return (level === 'suggested' ? (customTier ?? tiers.target) : tiers[level]).unitPrice;
}
