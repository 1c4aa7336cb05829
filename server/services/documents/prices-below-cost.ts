import { dateAfter } from '../../../shared/calendar-day.ts';
import type { DocumentLine, DocumentSaleTier } from '../../../shared/documents/document-payload.ts';
import { hasPrices, type TradeDocument } from '../../../shared/documents/document-types.ts';
import type { OutdatedFacts } from '../../../shared/documents/outdated-facts.ts';
import { quotedQuantityPrices } from '../../../shared/documents/quantity-prices.ts';
import { documentDay } from '../../../shared/documents/validity.ts';
import { freightInputSchema } from '../../../shared/pricing/freight-input.ts';
import type { OwnerQuote } from '../../../shared/pricing/owner-quote.ts';
import { shipmentPacking } from '../../../shared/pricing/packing.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { breakEvenPrice } from '../../../shared/pricing/tier-prices.ts';
import { withoutSupplierPrice } from '../../../shared/pricing/typed-fees.ts';
import type { Product } from '../../../shared/products/product.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import type { StoredDocument } from '../../db/documents/document-rows.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';
import { shipmentInputs } from '../quotation/quotation-reopen.ts';
import { costsAtQuantity, costsToday } from './costs-today.ts';
import { inShipment, type StoredDecision, storedDecisions } from './pricing-decisions.ts';

export interface CostNeeds {
  workbench: Pick<WorkbenchRepository, 'getSettings' | 'getProduct'>;
  /** New ones for each request. */
  lookupsOf: (owner: string) => QuoteLookups;
  now: () => number;
}

/** What costs more today than the customer would pay: lines of a document, and the larger quantities that it prints. */
export async function pricesBelowCost(
  needs: CostNeeds,
  owner: string,
  { document, details }: StoredDocument,
  { business, validityDays }: { business: BusinessPricing; validityDays: number },
): Promise<OutdatedFacts['prices']> {
  const decisions = storedDecisions(details);
  // A packing list has no prices, and older documents don't tell what theirs rest on.
  if (!hasPrices(document.type) || decisions.length === 0) return [];
  const { lines, currency } = document.payload;
  const ordered = await Promise.all(
    lines.map(async ({ productId, quantity }) => ({
      product: productId ? await needs.workbench.getProduct(owner, productId) : null,
      quantity,
    })),
  );
  const quantity = ordered.reduce((sum, line) => sum + line.quantity, 0);
  const shipment = { ...shipmentPacking(ordered), quantity };
  const lookups = needs.lookupsOf(owner);
  const today = documentDay(new Date(needs.now()));
  const below: OutdatedFacts['prices'] = [];
  for (const [index, line] of lines.entries()) {
    const { model, unit, unitPrice } = line;
    const product = ordered[index]?.product;
    const decision = decisions[index];
    if (!product || decision?.productId !== product.id) continue;
    const entered = enteredFor(decision, validityDays, today);
    if (!entered) continue;
    const request = inShipment(entered, shipment);
    const costed = { lookups, business, product, request, currency, conversions: lookups.stored };
    const quote = await costsToday(costed);
    // That it can't be worked out any more makes no price wrong.
    if (!quote) continue;
    const breakEven = breakEvenPrice(quote);
    const agreed = agreedBreakEven(decision, quote, product);
    // Who agreed to a loss is told again once it has grown. Rates alone move every day.
    if (breakEven > (unitPrice < agreed ? agreed * 1.02 : unitPrice)) {
      below.push({ model, unitPrice, breakEven });
    }
    for (const tier of printedTiers(document, line)) {
      const larger = await costsAtQuantity(costed, tier.minQty);
      const least = larger ? breakEvenPrice(larger) : 0;
      if (least <= tier.unitPrice) continue;
      below.push({ model: `${model} ${tier.minQty}+ ${unit}`, unitPrice: tier.unitPrice, breakEven: least });
    }
  }
  return below;
}

/** What the customer reads of larger quantities. */
function printedTiers(
  { type, payload }: TradeDocument,
  { quantityPrices, quantity, unitPrice }: DocumentLine,
): DocumentSaleTier[] {
  if (type !== 'QUOTATION' || !payload.showQuantityPrices) return [];
  return quotedQuantityPrices(quantityPrices, quantity, unitPrice).rows.filter(({ thisOrder }) => !thisOrder);
}

/**
 * A supplier gives a price for one order: it holds no longer than the offer that it was asked for. The way is as long as it
 * was, and the map needn't be asked.
 */
function enteredFor(
  decision: StoredDecision,
  validityDays: number,
  today: string,
): LandedQuoteRequest | undefined {
  const entered = shipmentInputs(decision);
  if (!entered) return undefined;
  const { confirmedAt, freightSnapshot } = decision;
  const isHeld = confirmedAt && dateAfter(documentDay(confirmedAt), validityDays) >= today;
  const request = isHeld ? entered : withoutSupplierPrice(entered);
  const distanceKm = freightSnapshot?.route?.distanceKm;
  if (!distanceKm) return request;
  return { ...request, freight: { ...freightInputSchema.parse({}), distanceKm, ...request.freight } };
}

/** Below which price the line lost money when its price was confirmed. */
function agreedBreakEven(
  { costPerUnit = 0, productSnapshot }: StoredDecision,
  { commissionRate }: OwnerQuote,
  { commissionRate: present }: Product,
): number {
  const former = productSnapshot?.commissionRate ?? present;
  return breakEvenPrice({ costPerUnit, commissionRate: commissionRate - present + former });
}
