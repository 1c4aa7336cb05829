import type { Fee } from '../../../shared/pricing/incoterm-fees.ts';
import { PricingRefusal } from '../../../shared/pricing/pricing-refusal.ts';
import type { PricedProduct } from '../../../shared/pricing/quote-basis.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import {
  feeBasisLabels,
  type ShipmentFee,
  type ShipmentFeeKey,
  type ShipmentFeeTemplate,
  shipmentFeeKeys,
} from '../../../shared/pricing/shipment-fees.ts';
import { typedFee } from '../../../shared/pricing/typed-fees.ts';
import { type ConversionResolver, converted } from './quote-lookups.ts';

/** This line's part of a shipment in which other products may travel too. */
export interface ShipmentShares {
  shipmentQty: number;
  share: number;
  /** What the template charges the line with, in the currency of the product's costs. */
  amounts: Partial<Record<ShipmentFeeKey, number>>;
  /** Where each amount comes from, for the user. */
  notes: Partial<Record<ShipmentFeeKey, string>>;
}

export async function shipmentShares(given: {
  product: PricedProduct;
  request: LandedQuoteRequest;
  template: ShipmentFeeTemplate;
  /** What the seller pays for on this term. */
  fees: readonly Fee[];
  conversions: ConversionResolver;
}): Promise<ShipmentShares> {
  const { product, request, template, fees, conversions } = given;
  const { qty, shipmentQty = qty } = request;
  if (shipmentQty < qty) throw new PricingRefusal('本票总数量不能小于当前产品数量，请重新核算');
  const share = qty / shipmentQty;
  const shares: ShipmentShares = { shipmentQty, share, amounts: {}, notes: {} };
  for (const key of shipmentFeeKeys) {
    const fee = template.fees[key];
    if (fee.amount === null || !fees.includes(key) || typedFee(request, key) !== undefined) continue;
    const amount = await converted(fee.amount, fee.currency, product.costCurrency, conversions);
    shares.amounts[key] = amount * (fee.basis === 'perUnit' ? qty : share);
    shares.notes[key] = templateNote(fee, qty, shipmentQty);
  }
  return shares;
}

function templateNote({ amount, currency, basis }: ShipmentFee, qty: number, shipmentQty: number): string {
  const per = basis === 'perUnit' ? feeBasisLabels.perUnit : feeBasisLabels.perOrder;
  const spread = shipmentQty === qty ? '' : ` · 本票 ${shipmentQty} 件分摊`;
  return `费用模板 · ${amount} ${currency} / ${per}${spread}`;
}

/** The product with the line's amounts in place of its own: those have moved into the template. */
export function withShipmentFees(product: PricedProduct, { amounts }: ShipmentShares): PricedProduct {
  const fees = shipmentFeeKeys.map((key) => [key, amounts[key] ?? 0]);
  const bases = shipmentFeeKeys.map((key) => [key, 'perOrder']);
  return {
    ...product,
    ...Object.fromEntries(fees),
    feeBasis: { ...product.feeBasis, ...Object.fromEntries(bases) },
  };
}
