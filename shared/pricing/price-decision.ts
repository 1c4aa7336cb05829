import { z } from 'zod';
import { unitPriceOf } from '../documents/price-format.ts';
import { roundFixed } from '../rounding.ts';
import { PricingRefusal } from './pricing-refusal.ts';
import { counterOfferFromPrice, type PriceTier } from './tier-prices.ts';

const price = z.number().min(0).max(1e12);

export const priceConfirmationSchema = z.strictObject({
  priceConfirmed: z.literal(true),
  suggestedPrice: price,
  quotedPrice: price.transform(unitPriceOf),
  belowFloorConfirmed: z.boolean().default(false),
  /** The receipt of the rates that the shown calculation used. */
  exchangeToken: z.string().max(16_384).optional(),
});
export type PriceConfirmation = z.infer<typeof priceConfirmationSchema>;

/** What the owner decided for one line, kept beside the quotation. Nothing of it reaches the customer. */
export interface PriceDecision {
  suggestedPrice: number;
  quotedPrice: number;
  /** Against the suggested price; null when that was 0. */
  changePercent: number | null;
  /** After commission and reserved rebate. */
  marginPercent: number;
  belowFloor: boolean;
  belowFloorConfirmed: boolean;
  costPerUnit: number;
  floorPrice: number;
  confirmedAt: string;
}

interface DecidedQuote {
  tiers: Record<'target' | 'floor', Pick<PriceTier, 'unitPrice'>>;
  costPerUnit: number;
  commissionRate: number;
}

/** Refuses a price that was confirmed against a calculation which has changed, or that nobody knew to be too low. */
export function quoteDecision(
  quote: DecidedQuote,
  confirmation: PriceConfirmation,
  now: Date,
): PriceDecision {
  const { quotedPrice } = confirmation;
  const suggestedPrice = quote.tiers.target.unitPrice;
  const floorPrice = quote.tiers.floor.unitPrice;
  if (Math.abs(confirmation.suggestedPrice - suggestedPrice) > 0.00005) {
    throw new PricingRefusal('建议价已变化，请重新核算并确认此价格');
  }
  const belowFloor = quotedPrice < floorPrice;
  if (belowFloor && !confirmation.belowFloorConfirmed) {
    throw new PricingRefusal('报价低于底线，请二次确认后保存');
  }
  return {
    suggestedPrice,
    quotedPrice,
    changePercent: suggestedPrice === 0 ? null : roundFixed((quotedPrice / suggestedPrice - 1) * 100, 2),
    marginPercent: marginAfterCommission(quote, quotedPrice),
    belowFloor,
    belowFloorConfirmed: belowFloor,
    costPerUnit: quote.costPerUnit,
    floorPrice,
    confirmedAt: now.toISOString(),
  };
}

/** What the owner keeps of a price, in percent of it. */
export function marginAfterCommission(
  { costPerUnit, commissionRate }: Pick<DecidedQuote, 'costPerUnit' | 'commissionRate'>,
  unitPrice: number,
): number {
  const { marginPercent } = counterOfferFromPrice({
    currentUnitPrice: unitPrice,
    costPerUnit,
    discountPercent: 0,
  });
  return roundFixed(marginPercent - commissionRate, 2);
}
