import type { PricingWorkbenchState } from '../../../../shared/quotation/pricing-state.ts';
import type { QuotationDraftInput } from '../../../../shared/quotation/quotation-draft.ts';
import {
  keptTypedFor,
  type PriceOccasion,
  typedForAll,
  UNKNOWN,
} from '../../../../shared/quotation/typed-values.ts';
import { shippedGoods } from '../landed/typed-line.ts';
import { goodsBeside } from './working-state.ts';

/**
 * A quotation to go on with, in which each typed value says what it was typed for. A document that is priced again says it
 * for all of a line at once, and so do drafts of earlier versions.
 */
export function withTypedForEach<Input extends QuotationDraftInput>(input: Input): Input {
  const { lines, deliveryPlace, destination: deliveryAddress } = input;
  const shipmentQty = lines.reduce((sum, { qty }) => sum + qty, 0);
  const pricedAnew = ({ productId, qty, pricing }: (typeof lines)[number]) => {
    const goods = shippedGoods(qty, goodsBeside(lines, productId));
    const pricedNow = { qty, goods, shipmentQty, deliveryPlace, deliveryAddress };
    return { productId, qty, pricing: withOwnSubjects(pricing, pricedNow) };
  };
  return { ...input, lines: lines.map(pricedAnew) };
}

interface PricedNow extends Omit<PriceOccasion, 'costCurrency'> {
  shipmentQty: number;
}

function withOwnSubjects(saved: PricingWorkbenchState, now: PricedNow): PricingWorkbenchState {
  const { typedFor: typedAt, ...state } = saved;
  if (typedAt && 'each' in typedAt) return saved;
  const { totalCbm, totalKg, ...freight } = state.freight;
  const hasTotals = totalCbm !== undefined || totalKg !== undefined;
  const { freightTotalsMode = hasTotals ? 'manual' : 'automatic' } = state;
  const values = {
    ...state,
    freightTotalsMode,
    freight: freightTotalsMode === 'manual' ? state.freight : freight,
  };
  const { qty, shipmentQty, costCurrency } = { costCurrency: undefined, ...(typedAt ?? now) };
  const otherGoods = shipmentQty === null ? UNKNOWN : 'another';
  const all = typedForAll(values, {
    ...now,
    qty,
    goods: shipmentQty === now.shipmentQty ? now.goods : otherGoods,
    deliveryAddress: state.freight.destination || now.deliveryAddress,
    costCurrency,
  });
  // A draft of an earlier version, which kept a distance though the address had changed.
  const distance = shipmentQty === null && { distanceKm: { ...all.distanceKm, inlandEnd: UNKNOWN } };
  const typedFor = keptTypedFor(values, { ...all, ...distance }, costCurrency);
  return { ...values, ...(typedFor && { typedFor }) };
}
