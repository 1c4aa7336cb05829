import type { OwnerQuote, ReceiptedQuote } from '../../../shared/pricing/owner-quote.ts';
import type { PricedProduct } from '../../../shared/pricing/quote-basis.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { type SafeQuote, toSafeQuote } from '../../../shared/pricing/safe-quote.ts';
import type { Product } from '../../../shared/products/product.ts';
import type { NegotiationInput, NegotiationPlans } from '../../../shared/quotation/negotiation-input.ts';
import {
  generateQuantityTiers,
  type QuantityBand,
  type QuantityTierRow,
} from '../../../shared/quotation/quantity-tiers.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { calculateOwnerQuote } from '../pricing/owner-quote.ts';
import type { QuoteExchangeService } from '../pricing/quote-exchange-service.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';
import { refusingAs } from '../pricing/refusing-as.ts';
import { negotiationPlans } from './negotiation-plans.ts';

export interface ProductPricingNeeds {
  workbench: WorkbenchRepository;
  receipts: QuoteExchangeService;
  /** New ones for each request. */
  lookupsOf: (owner: string) => QuoteLookups;
  now: () => number;
}

/** The owner's calculation, with the receipt that lets a document repeat it. */
export async function quoteProduct(
  needs: ProductPricingNeeds,
  owner: string,
  product: PricedProduct,
  request: LandedQuoteRequest,
): Promise<ReceiptedQuote> {
  const lookups = needs.lookupsOf(owner);
  const { id: productId, costCurrency: from } = product;
  const { resolver, finish } = needs.receipts.capture(lookups, { owner, productId, request, from });
  const { rate } = await resolver.conversion(from, request.currency);
  const { business } = await needs.workbench.getSettings(owner);
  return refusingAs('QUOTE_INVALID', async () => {
    const priced = { lookups, product, request, rate, business, conversions: resolver };
    return { ...(await calculateOwnerQuote(priced)), ...finish() };
  });
}

/** Only what a customer may see. */
export async function safeQuoteOf(
  needs: ProductPricingNeeds,
  owner: string,
  product: Product,
  request: LandedQuoteRequest,
): Promise<SafeQuote> {
  const { calculate } = await pricingOf(needs, owner, product, request);
  return refusingAs('QUOTE_INVALID', async () => toSafeQuote(await calculate(request)));
}

/** Prices at three quantities. Saved, they take the place of the product's tiers. */
export async function quantityTiersOf(
  needs: ProductPricingNeeds,
  owner: string,
  product: Product,
  { request, bands }: { request: LandedQuoteRequest; bands: QuantityBand[] },
  isSaved: boolean,
): Promise<QuantityTierRow[]> {
  const { lookups, business, calculate } = await pricingOf(needs, owner, product, request);
  const rows = await refusingAs(
    'TIER_INVALID',
    async () => generateQuantityTiers(await lookups.costProduct(product), request, bands, calculate),
    { passesOn: true },
  );
  if (!isSaved) return rows;
  const earlier = await lookups.quantityPricing(product.id);
  const context = {
    kind: 'sale' as const,
    currency: request.currency,
    request,
    rows,
    costTiers: earlier?.costTiers ?? product.qtyTiers,
    generatedAt: new Date(needs.now()).toISOString(),
  };
  await needs.workbench.saveQuantityPricing(owner, product, context, business);
  return rows;
}

export async function negotiate(
  needs: ProductPricingNeeds,
  owner: string,
  product: Product,
  input: NegotiationInput,
): Promise<NegotiationPlans> {
  const { lookups, business, calculate } = await pricingOf(needs, owner, product, input.request);
  return refusingAs('NEGOTIATION_INVALID', async () =>
    negotiationPlans({
      product: await lookups.costProduct(product),
      business,
      input,
      calculate,
      saved: await lookups.quantityPricing(product.id),
    }),
  );
}

/** Prices one product again and again, all from the same look-ups. */
async function pricingOf(
  needs: ProductPricingNeeds,
  owner: string,
  product: Product,
  { currency }: LandedQuoteRequest,
) {
  const lookups = needs.lookupsOf(owner);
  const { rate } = await lookups.conversion(product.costCurrency, currency);
  const { business } = await needs.workbench.getSettings(owner);
  const calculate = (request: LandedQuoteRequest): Promise<OwnerQuote> =>
    calculateOwnerQuote({ lookups, product, request, rate, business });
  return { lookups, business, calculate };
}
