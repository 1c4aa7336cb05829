import { dateAfter } from '../../../shared/calendar-day.ts';
import type { Currency } from '../../../shared/currencies.ts';
import type { DocumentLine } from '../../../shared/documents/document-payload.ts';
import type { OutdatedFacts } from '../../../shared/documents/outdated-facts.ts';
import { quotedQuantityPrices } from '../../../shared/documents/quantity-prices.ts';
import { documentDay } from '../../../shared/documents/validity.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { freightInputSchema } from '../../../shared/pricing/freight-input.ts';
import { shipmentPacking } from '../../../shared/pricing/packing.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { withoutSupplierPrice } from '../../../shared/pricing/typed-fees.ts';
import type { Product } from '../../../shared/products/product.ts';
import { requestAtQuantity } from '../../../shared/quotation/quantity-tiers.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import type { StoredDocument } from '../../db/documents/document-rows.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { calculateOwnerQuote } from '../pricing/owner-quote.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';
import { refusingAs } from '../pricing/refusing-as.ts';
import { shipmentInputs } from '../quotation/quotation-reopen.ts';
import { inShipment, type Shipment, type StoredDecision, storedDecisions } from './pricing-decisions.ts';

export interface CostNeeds {
  workbench: Pick<WorkbenchRepository, 'getSettings' | 'getProduct'>;
  /** New ones for each request. */
  lookupsOf: (owner: string) => QuoteLookups;
  now: () => number;
}

/**
 * The lines of a document that cost more today than the customer would pay. Who agreed to a loss when the price was
 * confirmed is told again only once it has grown.
 */
export async function pricesBelowCost(
  needs: CostNeeds,
  owner: string,
  { document, details }: StoredDocument,
  { business, validityDays }: { business: BusinessPricing; validityDays: number },
): Promise<OutdatedFacts['prices']> {
  const decisions = storedDecisions(details);
  // A packing list has no prices, and older documents don't tell what theirs rest on.
  if (document.type === 'PL' || decisions.length === 0) return [];
  const { lines, currency, showQuantityPrices } = document.payload;
  const isQuotation = document.type === 'QUOTATION';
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
    const { model, unitPrice } = line;
    const product = ordered[index]?.product;
    const decision = decisions[index];
    if (!product || decision?.productId !== product.id) continue;
    const entered = enteredFor(decision, validityDays, today);
    if (!entered) continue;
    const request = inShipment(entered, shipment);
    const given = { lookups, business, product, request, currency };
    const costPerUnit = await costToday(given);
    if (costPerUnit !== null && unitPrice < costPerUnit) {
      if (costPerUnit > (decision.costPerUnit ?? 0)) below.push({ model, unitPrice, costPerUnit });
      continue;
    }
    const larger =
      isQuotation && showQuantityPrices
        ? await lossAtLargerQuantity({ ...given, request: entered }, line, shipment)
        : undefined;
    if (larger) below.push({ model, ...larger });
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

/**
 * The first price for a larger order that the customer could hold against the owner. It may have been worked out for the
 * product alone or together with the others: it is a loss only if both ways are.
 */
async function lossAtLargerQuantity(
  given: LineToCost,
  { quantityPrices, quantity, unitPrice: quoted }: DocumentLine,
  shipment: Shipment,
) {
  const { product } = given;
  const usual = withoutSupplierPrice(given.request);
  // What a forwarder asked for this load says nothing of a larger one.
  if (usual.inlandPerOrder || usual.ocean?.manualAmount) return undefined;
  const alone = { ...shipmentPacking([{ product, quantity }]), quantity };
  const costAt = async (minQty: number, goods: Shipment) => {
    const request = requestAtQuantity(inShipment(usual, goods), minQty, product);
    return (await costToday({ ...given, request })) ?? 0;
  };
  const { rows } = quotedQuantityPrices(quantityPrices, quantity, quoted);
  for (const { minQty, unitPrice, thisOrder } of rows) {
    const costAlone = thisOrder ? 0 : await costAt(minQty, alone);
    if (unitPrice >= costAlone) continue;
    const costPerUnit = Math.min(costAlone, await costAt(minQty, shipment));
    if (unitPrice < costPerUnit) return { minQty, unitPrice, costPerUnit };
  }
  return undefined;
}

interface LineToCost {
  lookups: QuoteLookups;
  business: BusinessPricing;
  product: Product;
  request: LandedQuoteRequest;
  currency: Currency;
}

/** Nothing where it can't be worked out any more: that alone makes no price wrong. */
async function costToday(given: LineToCost): Promise<number | null> {
  const { lookups, product, currency } = given;
  const { stored: conversions } = lookups;
  try {
    const { rate } = await conversions.conversion(product.costCurrency, currency);
    const priced = { ...given, rate, conversions };
    return (await refusingAs('QUOTE_INVALID', () => calculateOwnerQuote(priced))).costPerUnit;
  } catch (error) {
    if (error instanceof DomainError) return null;
    throw error;
  }
}
