import { dateAfter } from '../../../shared/calendar-day.ts';
import type { Currency } from '../../../shared/currencies.ts';
import type { OutdatedFacts } from '../../../shared/documents/outdated-facts.ts';
import { documentDay } from '../../../shared/documents/validity.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { freightInputSchema } from '../../../shared/pricing/freight-input.ts';
import { shipmentPacking } from '../../../shared/pricing/packing.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { priceFromMargin } from '../../../shared/pricing/tier-prices.ts';
import { withoutSupplierPrice } from '../../../shared/pricing/typed-fees.ts';
import type { Product } from '../../../shared/products/product.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import type { StoredDocument } from '../../db/documents/document-rows.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { calculateOwnerQuote } from '../pricing/owner-quote.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';
import { refusingAs } from '../pricing/refusing-as.ts';
import { shipmentInputs } from '../quotation/quotation-reopen.ts';
import { inShipment, type StoredDecision, storedDecisions } from './pricing-decisions.ts';

export interface CostNeeds {
  workbench: Pick<WorkbenchRepository, 'getSettings' | 'getProduct'>;
  /** New ones for each request. */
  lookupsOf: (owner: string) => QuoteLookups;
  now: () => number;
}

/** The lines of a document that cost more today than the customer would pay. */
export async function pricesBelowCost(
  needs: CostNeeds,
  owner: string,
  { document, details }: StoredDocument,
  { business, validityDays }: { business: BusinessPricing; validityDays: number },
): Promise<OutdatedFacts['prices']> {
  const decisions = storedDecisions(details);
  // A packing list has no prices, and older documents don't tell what theirs rest on.
  if (document.type === 'PL' || decisions.length === 0) return [];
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
  for (const [index, { model, unitPrice }] of lines.entries()) {
    const product = ordered[index]?.product;
    const decision = decisions[index];
    if (!product || decision?.productId !== product.id) continue;
    const entered = enteredFor(decision, validityDays, today);
    if (!entered) continue;
    const request = inShipment(entered, shipment);
    const found = await breakEvens({ lookups, business, product, request, currency, decision });
    if (!found) continue;
    const { breakEven, agreed } = found;
    // Who agreed to a loss is told again once it has grown. Rates alone move every day.
    if (breakEven > (unitPrice < agreed ? agreed * 1.02 : unitPrice)) {
      below.push({ model, unitPrice, breakEven });
    }
  }
  return below;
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

interface LineToCost {
  lookups: QuoteLookups;
  business: BusinessPricing;
  product: Product;
  request: LandedQuoteRequest;
  currency: Currency;
  decision: StoredDecision;
}

/**
 * Below which price a line loses money: today, and when its price was confirmed. Nothing where it can't be worked out any more:
 * that alone makes no price wrong.
 */
async function breakEvens(given: LineToCost): Promise<{ breakEven: number; agreed: number } | null> {
  const { lookups, product, currency, decision } = given;
  const { stored: conversions } = lookups;
  try {
    const { rate } = await conversions.conversion(product.costCurrency, currency);
    return await refusingAs('QUOTE_INVALID', async () => {
      const { costPerUnit, commissionRate } = await calculateOwnerQuote({ ...given, rate, conversions });
      const { commissionRate: present } = product;
      const former = decision.productSnapshot?.commissionRate ?? present;
      return {
        breakEven: priceFromMargin(costPerUnit, commissionRate),
        agreed: priceFromMargin(decision.costPerUnit ?? 0, commissionRate - present + former),
      };
    });
  } catch (error) {
    if (error instanceof DomainError) return null;
    throw error;
  }
}
