import type { Currency } from '../../../../shared/currencies.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import type { ProductInput } from '../../../../shared/products/product.ts';
import type { PriceLevel } from '../../../../shared/quotation/pricing-state.ts';

// When the price of a line gives way to another. One that was worked out follows whatever it rests on. One that the user
// typed or agreed on stays until they have the line priced for something else.

/** What a line is priced for. */
interface PriceSubject {
  figures: string;
  /** With the names of places, and the product as it is typed: both may cost something or nothing. */
  whole: string;
}

/** Beside the figures, for the customer to read. */
const remarks = ['packagingDescription', 'leadTime', 'customerRebate'];
const places = ['origin', 'destination', 'originPort', 'destinationPort', 'deliveryDestination'];
/** These tell how other figures are to be read. */
const readings = ['freightTotalsMode', 'costCurrency'];

export function priceSubject(request: LandedQuoteRequest, product: ProductInput | undefined): PriceSubject {
  // What travels with the line is decided in other lines.
  const hasTypedTotals = request.freightTotalsMode === 'manual';
  const ofShipment = ['shipmentQty', ...(hasTypedTotals ? [] : ['totalCbm', 'totalKg'])];
  const without = (fields: string[]) =>
    JSON.stringify(request, (field, value) => (fields.includes(field) ? undefined : value));
  const others = [...remarks, ...readings, ...ofShipment];
  return {
    figures: without([...others, ...places]),
    whole: without(others) + JSON.stringify(product),
  };
}

export interface Priced {
  subject: PriceSubject;
  quote?: ReceiptedQuote | undefined;
}

/** Whether the user asks for another price, or only wrote something that costs nothing. */
export function isPricedAnew(last: Priced, { subject, quote }: Required<Priced>): boolean {
  if (last.subject.figures !== subject.figures) return true;
  if (last.subject.whole === subject.whole) return false;
  return !last.quote || !quote || priceAt(last.quote, 'suggested') !== priceAt(quote, 'suggested');
}

function priceAt({ tiers, customTier }: ReceiptedQuote, level: PriceLevel): number {
  return (level === 'suggested' ? (customTier ?? tiers.target) : tiers[level]).unitPrice;
}

/** As it stands in the field: the user's own, or what the last answer makes of it. */
export function priceText(
  typed: { quotedPrice: string; priceLevel?: PriceLevel | undefined; currency: Currency },
  quote: ReceiptedQuote | undefined,
  currency: Currency,
): string {
  const { quotedPrice, priceLevel } = typed;
  if (priceLevel && quote?.currency === currency) return String(priceAt(quote, priceLevel));
  // The same figure in another currency is another price.
  return typed.currency === currency ? quotedPrice : '';
}

/** What the user answers for with a price. Rates and costs may be read again and again without a change in it. */
export function costsOf({
  costPerUnit,
  commissionRate,
  tiers,
  customTier,
  missingCosts,
}: ReceiptedQuote): string {
  return JSON.stringify([costPerUnit, commissionRate, tiers, customTier, missingCosts]);
}
