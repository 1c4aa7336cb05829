import { isDeepStrictEqual } from 'node:util';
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

/** The same at another quantity, of which a supplier's or a forwarder's price for one order says nothing. */
export async function costsAtQuantity(line: LineToCost, qty: number): Promise<OwnerQuote | null> {
  const { lookups, product } = line;
  const usual = withoutSupplierPrice(line.request);
  const saved = (await lookups.quantityPricing(product.id))?.request;
  // The same freight may have been typed for more pieces, when the product's tiers were saved.
  const typedFor = saved && hasSameFreight(saved, usual) ? Math.max(saved.qty, usual.qty) : usual.qty;
  const request = qty > typedFor ? withoutTypedFreight(usual) : usual;
  return costsToday({ ...line, request: requestAtQuantity(request, qty, product) });
}

const hasSameFreight = (one: LandedQuoteRequest, other: LandedQuoteRequest) =>
  one.inlandPerOrder === other.inlandPerOrder && isDeepStrictEqual(one.ocean, other.ocean);
