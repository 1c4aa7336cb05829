import { z } from 'zod';
import type { DeliveryPlace } from '../pricing/delivery-places.ts';
import { MOST_FREIGHT } from '../pricing/freight-input.ts';
import { missingCostsOf, type PricedCosts } from '../pricing/missing-costs.ts';
import { type CartonData, packingForQuantity } from '../pricing/packing.ts';
import { marginAfterCommission } from '../pricing/price-decision.ts';
import { type LandedQuoteRequest, landedQuoteRequestSchema } from '../pricing/quote-request.ts';
import { type PriceTier, priceFromMargin } from '../pricing/tier-prices.ts';
import type { QuantityTier } from '../products/product.ts';

// One product at three quantities, each with a margin of its own.

const bandSchema = z.strictObject({
  qty: z.int().min(1).max(1e9),
  /** Of the price, after commission. */
  marginPercent: z.number().min(0).max(99.99),
});
export type QuantityBand = z.infer<typeof bandSchema>;

export const quantityBandsSchema = z
  .array(bandSchema)
  .refine(
    (bands) => bands.length === 3 && bands.every(({ qty }, index) => qty > (bands[index - 1]?.qty ?? 0)),
    '三档数量须从小到大且不重复',
  );

export const quantityPlanInputSchema = z.strictObject({
  request: landedQuoteRequestSchema,
  bands: quantityBandsSchema,
});

/** What a unit is sold for from a quantity on, and how that price came about. */
export interface QuantityTierRow {
  qty: number;
  marginPercent: number;
  unitPrice: number;
  costPerUnit: number;
  actualMargin: number;
  /** Sold for less than the owner wants to. */
  belowFloor: boolean;
  /** Something that has to be paid was not known: no price for a customer. Rows of earlier versions don't say it. */
  lacksCosts?: boolean;
  warnings: string[];
}

/** What the warnings of such rows read when they were their only mark. Frozen: today's warnings may read otherwise. */
const formerMarks = [
  '待询价；当前为内部估算，生成客户单据前请填写实际费用，明确免费可填 0',
  '内陆运费未配置或未获取，当前报价不含内陆运费',
  '当前阶梯不含运费',
];

export function lacksCosts(row: Pick<QuantityTierRow, 'lacksCosts' | 'warnings'>): boolean {
  const isMarked = (warning: string) => formerMarks.some((mark) => warning.endsWith(mark));
  return row.lacksCosts ?? row.warnings.some(isMarked);
}

/** What is kept of a product whose tiers became sale prices. */
export interface QuantityPricingContext {
  kind: 'sale';
  /** Of every price in `rows`. */
  currency: string;
  /** What the prices were worked out for. */
  request: LandedQuoteRequest;
  rows: QuantityTierRow[];
  /** The tiers that still tell what the product costs. */
  costTiers: QuantityTier[];
  generatedAt: string;
}

/** The same line of a shipment at another quantity. What other lines bring stays as it is. */
export function requestAtQuantity(
  request: LandedQuoteRequest,
  qty: number,
  product: CartonData,
): LandedQuoteRequest {
  const otherLines = Math.max(0, (request.shipmentQty ?? request.qty) - request.qty);
  const cartonsAt = (quantity: number) => packingForQuantity(product, quantity).cartons ?? 0;
  const totalAt = (given: number | undefined, perCarton: number) => {
    if (product.cartonQty > 0 && perCarton > 0) {
      const others = Math.max(0, (given ?? 0) - cartonsAt(request.qty) * perCarton);
      return Math.min(others + cartonsAt(qty) * perCarton, MOST_FREIGHT);
    }
    if (given === undefined || otherLines > 0) return given;
    return Math.min((given * qty) / request.qty, MOST_FREIGHT);
  };
  const { freight } = request;
  const totalCbm = totalAt(freight?.totalCbm, product.cbm);
  const totalKg = totalAt(freight?.totalKg, product.cartonWeight);
  return {
    ...request,
    qty,
    shipmentQty: otherLines + qty,
    ...(freight && {
      freight: {
        ...freight,
        ...(totalCbm !== undefined && { totalCbm }),
        ...(totalKg !== undefined && { totalKg }),
      },
    }),
  };
}

interface TierQuote extends PricedCosts {
  costPerUnit: number;
  commissionRate: number;
  tiers: { floor: Pick<PriceTier, 'marginPercent' | 'unitPrice'> };
  warnings: string[];
  freight: PricedCosts['freight'] & { included: boolean };
  deliveryPlace: DeliveryPlace;
}

/** One quantity after another; a price that can't be worked out ends it all. */
export async function generateQuantityTiers(
  product: CartonData,
  request: LandedQuoteRequest,
  bands: QuantityBand[],
  calculate: (request: LandedQuoteRequest) => Promise<TierQuote>,
): Promise<QuantityTierRow[]> {
  const rows: QuantityTierRow[] = [];
  for (const { qty, marginPercent } of bands) {
    const quote = await calculate(requestAtQuantity(request, qty, product));
    const { costPerUnit, commissionRate, freight, deliveryPlace } = quote;
    const { floor } = quote.tiers;
    const unitPrice = priceFromMargin(costPerUnit, marginPercent + commissionRate);
    const lacksFreight = !freight.included && deliveryPlace !== 'factory';
    const { inland, ocean } = freight.coverage;
    // Shared among more units than it was typed for, it makes each look cheaper than it is.
    const typedForLess =
      qty > request.qty &&
      ((inland.included && request.inlandPerOrder) || (ocean.included && request.ocean?.manualAmount));
    rows.push({
      qty,
      marginPercent,
      unitPrice,
      costPerUnit,
      actualMargin: marginAfterCommission(quote, unitPrice),
      belowFloor: marginPercent < floor.marginPercent || unitPrice < floor.unitPrice,
      lacksCosts: missingCostsOf(quote).length > 0,
      warnings: [
        ...quote.warnings,
        ...(lacksFreight ? ['当前阶梯不含运费'] : []),
        ...(typedForLess ? [`手填运费按 ${request.qty} 件填写，数量更大的档位成本可能偏低`] : []),
      ],
    });
  }
  return rows;
}
