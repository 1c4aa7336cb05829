import type { Currency } from '../../../shared/currencies.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { OwnerQuote } from '../../../shared/pricing/owner-quote.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { withoutSupplierPrice, withoutTypedFreight } from '../../../shared/pricing/typed-fees.ts';
import type { Product } from '../../../shared/products/product.ts';
import { requestAtQuantity } from '../../../shared/quotation/quantity-tiers.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import { calculateOwnerQuote } from '../pricing/owner-quote.ts';
import type { ConversionResolver, QuoteLookups } from '../pricing/quote-lookups.ts';
import { refusingAs } from '../pricing/refusing-as.ts';

export interface LineToCost {
  lookups: QuoteLookups;
  business: BusinessPricing;
  product: Product;
  request: LandedQuoteRequest;
  /** Of the price that has to pay for it. */
  currency: Currency;
  conversions?: ConversionResolver;
}

/** What a line that was priced before costs by now; null where nobody can tell any more. */
export async function costsToday(given: LineToCost): Promise<OwnerQuote | null> {
  const { lookups, product, currency, conversions = lookups } = given;
  // The owner may have forbidden margins of one's own since, and costs rest on none.
  const { customMargin: _, ...request } = given.request;
  try {
    const { rate } = await conversions.conversion(product.costCurrency, currency);
    const priced = { ...given, request, rate, conversions };
    return await refusingAs('QUOTE_INVALID', () => calculateOwnerQuote(priced));
  } catch (error) {
    if (error instanceof DomainError) return null;
    throw error;
  }
}

/** What a supplier or a forwarder asked for one order says nothing of another quantity. */
export function atOtherQuantity(
  request: LandedQuoteRequest,
  qty: number,
  product: Product,
): LandedQuoteRequest {
  const usual = withoutSupplierPrice(request);
  return requestAtQuantity(qty > request.qty ? withoutTypedFreight(usual) : usual, qty, product);
}
