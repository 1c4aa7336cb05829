import { missingCostsOf } from '../../../../shared/pricing/missing-costs.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import { type PriceBlocker, priceBlockers } from '../../../../shared/pricing/price-blockers.ts';
import { routeField, type TypedPricing } from './pricing-state.ts';
import type { LineTerms } from './typed-line.ts';

interface LineCheck {
  /** What counts, with the price as it stands in its field. */
  state: TypedPricing;
  /** The last answer, also after a failure. */
  quote: ReceiptedQuote | undefined;
  isWaiting: boolean;
  fault: string | undefined;
  routeIssue: string | undefined;
  exchangePending: boolean;
}

/** What keeps the user from answering for the price of a line, each with the field that settles it. */
export function lineBlockers(
  { state, quote, isWaiting, fault, routeIssue, exchangePending }: LineCheck,
  { deliveryPlace, qty, totals }: LineTerms,
): PriceBlocker[] {
  const blockers = priceBlockers({
    loading: isWaiting,
    error: fault,
    hasQuote: quote !== undefined,
    routeIssue,
    // What the last quote lacked may be filled in by now.
    missingCosts: fault || !quote ? [] : missingCostsOf(quote),
    exchangePending,
    price: state.quotedPrice,
  }).map((blocker) =>
    blocker.key === 'route' ? { ...blocker, field: routeField(state, deliveryPlace) } : blocker,
  );
  // Nobody can pack a quantity that is still to be typed.
  const isPacked = deliveryPlace !== 'factory' && qty !== 0;
  return isPacked ? [...blockers, ...packingBlockers(state, totals)] : blockers;
}

function packingBlockers(
  { freightTotalsMode, freight }: TypedPricing,
  totals: LineTerms['totals'],
): PriceBlocker[] {
  const blocker = { key: 'packing', field: '手动修正本票运量' };
  if (freightTotalsMode === 'manual') {
    const isFilled = Boolean(freight.totalCbm) || Boolean(freight.totalKg);
    return isFilled ? [] : [{ ...blocker, message: '请填写有效的本票体积或毛重' }];
  }
  if (totals.totalCbm && totals.totalKg) return [];
  const message = '本票箱规不完整，请补齐每箱体积与毛重，或启用手动修正填写本票实测运量';
  return [{ ...blocker, message }];
}
