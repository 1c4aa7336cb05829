import type { Currency } from '../currencies.ts';
import { deliveryOf } from '../pricing/delivery-places.ts';
import type { LandedQuoteRequest } from '../pricing/quote-request.ts';
import { typedFeeFields } from '../pricing/typed-fees.ts';
import type { Product } from '../products/product.ts';
import { lacksCosts, type QuantityPricingContext } from '../quotation/quantity-tiers.ts';
import { formatGrouped, roundFixed } from '../rounding.ts';
import { type DocumentSaleTier, documentSaleTierSchema } from './document-payload.ts';
import { formatUnitPrice } from './price-format.ts';

// What a quotation tells of prices at other quantities. A product's tiers may be its costs: only those that were
// generated as sale prices, for the very shipment of the quotation, may reach a customer.

const MOST_TIERS = 4;

/** The tiers that a new line takes along; none as soon as anything has changed since they were generated. */
export function customerQuantityTiers(
  product: Pick<Product, 'qtyTiers'>,
  saved: QuantityPricingContext | null | undefined,
  request: LandedQuoteRequest,
): DocumentSaleTier[] {
  if (saved?.kind !== 'sale' || saved.currency !== request.currency) return [];
  if (JSON.stringify(shipmentOf(saved.request)) !== JSON.stringify(shipmentOf(request))) return [];

  const tiers = product.qtyTiers.toSorted((a, b) => a.minQty - b.minQty);
  const areSalePrices = tiers.every(({ minQty, basePrice }) =>
    saved.rows.some(
      (row) => row.qty === minQty && row.unitPrice === basePrice && !row.belowFloor && !lacksCosts(row),
    ),
  );
  if (!areSalePrices) return [];
  return tiers
    .slice(0, MOST_TIERS)
    .map(({ minQty, maxQty, basePrice }) => ({ minQty, maxQty, unitPrice: basePrice }))
    .filter((tier) => documentSaleTierSchema.safeParse(tier).success);
}

/** All that a price rests on but product and quantity. */
function shipmentOf(request: LandedQuoteRequest) {
  const { freight } = request;
  const { deliveryPlace, incoterm } = deliveryOf(request);
  return [
    deliveryPlace,
    incoterm,
    request.ocean,
    request.concession,
    freight?.origin ?? '',
    freight?.destination ?? '',
    freight?.mode ?? '',
    freight?.distanceKm ?? '',
    freight?.truckModel ?? '',
    request.capitalDays ?? 0,
    request.capitalRatePercent ?? 6,
    ...typedFeeFields.map((field) => request[field]),
  ];
}

export interface QuantityPriceRow extends DocumentSaleTier {
  /** Against the price of this quotation; null for that price itself. */
  savingPercent: number | null;
  thisOrder: boolean;
}

export interface QuantityPriceDisplay {
  /** The tier that the ordered quantity falls into. */
  reference?: DocumentSaleTier;
  /** The quoted price is not that of its tier, and the customer should read why. */
  explainDifference: boolean;
  rows: QuantityPriceRow[];
}

/** In percent of the quoted price. */
export function tierSavingPercent(quotedPrice: number, { unitPrice }: DocumentSaleTier): number {
  return quotedPrice > 0 ? roundFixed(((quotedPrice - unitPrice) / quotedPrice) * 100, 2) : 0;
}

/**
 * What a document shows of its tiers. The ordered quantity always stands at the quoted price, so that nobody can claim
 * another one for it; larger quantities stand there only if they are cheaper.
 */
export function quotedQuantityPrices(
  tiers: readonly DocumentSaleTier[],
  orderedQuantity: number,
  quotedPrice: number,
): QuantityPriceDisplay {
  const sorted = tiers.toSorted((a, b) => a.minQty - b.minQty);
  const reference = sorted.findLast(({ minQty }) => minQty <= orderedQuantity);
  const rows: QuantityPriceRow[] = sorted
    .filter(({ minQty, unitPrice }) => minQty > orderedQuantity && unitPrice < quotedPrice)
    .map((tier) => ({ ...tier, savingPercent: tierSavingPercent(quotedPrice, tier), thisOrder: false }));
  if (reference && quotedPrice > 0) {
    rows.unshift({ ...reference, unitPrice: quotedPrice, savingPercent: null, thisOrder: true });
  }
  return {
    ...(reference && { reference }),
    explainDifference: differs(quotedPrice, reference),
    rows: rows.slice(0, MOST_TIERS),
  };
}

/** By more than half a percent, whatever binary numbers make of the last digit. */
function differs(quotedPrice: number, reference: DocumentSaleTier | undefined): boolean {
  if (!reference) return false;
  const { unitPrice } = reference;
  const rounding = Number.EPSILON * Math.max(1, quotedPrice, unitPrice);
  return Math.abs(quotedPrice - unitPrice) > unitPrice * 0.005 + rounding;
}

export function quantityPriceExplanation(
  orderedQuantity: number,
  unit: string,
  unitPrice: number,
  currency: Currency,
  language: string,
): string {
  const count = formatGrouped(orderedQuantity, 0);
  const price = formatUnitPrice(unitPrice);
  if (language !== 'zh') {
    return `Quotation price for ${count} ${unit}: ${currency} ${price}. Tiers apply from the quantities shown.`;
  }
  const written = currency === 'CNY' ? `${price} 元` : `${currency} ${price}`;
  return `本单 ${count} ${unit === 'pcs' ? '件' : unit}单价 ${written}，下方为其他数量档。`;
}
