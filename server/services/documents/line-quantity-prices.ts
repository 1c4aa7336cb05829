import type { DocumentSaleTier } from '../../../shared/documents/document-payload.ts';
import { customerQuantityTiers } from '../../../shared/documents/quantity-prices.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { missingCostsOf } from '../../../shared/pricing/missing-costs.ts';
import { marginAfterCommission } from '../../../shared/pricing/price-decision.ts';
import { PricingRefusal } from '../../../shared/pricing/pricing-refusal.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { withoutSupplierPrice, withoutTypedFreight } from '../../../shared/pricing/typed-fees.ts';
import type { Product } from '../../../shared/products/product.ts';
import { requestAtQuantity } from '../../../shared/quotation/quantity-tiers.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import { calculateOwnerQuote } from '../pricing/owner-quote.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';

interface QuotedLine {
  lookups: QuoteLookups;
  business: BusinessPricing;
  product: Product;
  calculation: LandedQuoteRequest;
}

/**
 * What a customer reads of larger quantities: the tiers as the owner saved them. Costs and rates have moved since, and a
 * printed price can be held against the owner: once one of them would be a loss, none is told.
 */
export async function lineQuantityPrices({
  lookups,
  business,
  product,
  calculation,
}: QuotedLine): Promise<DocumentSaleTier[]> {
  const saved = await lookups.quantityPricing(product.id);
  const tiers = customerQuantityTiers(product, saved, calculation);
  if (!saved || tiers.length === 0) return [];
  try {
    const { rate } = await lookups.conversion(product.costCurrency, saved.request.currency);
    // What a supplier asked for one order is no cost of the next.
    const usual = withoutSupplierPrice(saved.request);
    for (const { minQty, unitPrice } of tiers) {
      const known = minQty > usual.qty ? withoutTypedFreight(usual) : usual;
      const request = requestAtQuantity(known, minQty, product);
      const quote = await calculateOwnerQuote({ lookups, product, request, rate, business });
      const isKnown = missingCostsOf(quote).length === 0;
      if (!isKnown || marginAfterCommission(quote, unitPrice) < 0) return [];
    }
    return tiers;
  } catch (error) {
    // Nobody can tell what they cost today.
    if (error instanceof PricingRefusal || error instanceof DomainError) return [];
    throw error;
  }
}
