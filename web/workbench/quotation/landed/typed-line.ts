import type { Currency } from '../../../../shared/currencies.ts';
import { portKey } from '../../../../shared/pricing/lane-rates.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import {
  emptyPricingWorkbenchState,
  type PricingWorkbenchState,
} from '../../../../shared/quotation/pricing-state.ts';
import {
  type PriceOccasion,
  type TypedFor,
  typedForCosts,
} from '../../../../shared/quotation/typed-values.ts';
import type { PricedLine, TypedPricing } from './pricing-state.ts';
import { isPricedAnew, type Priced } from './quoted-price.ts';

/** What the user has typed for a line. All that is shown beside it is worked out of this and the last answer. */
export interface TypedLine {
  values: TypedPricing;
  typedFor: TypedFor;
  /** Of the product's costs, as the server last said. */
  costCurrency: PriceOccasion['costCurrency'];
  /** Of the price that was typed: the same figure in another one is another price. */
  currency: Currency;
  /** What a unit cost when the price was confirmed that the draft holds. */
  costThen?: number | undefined;
  /** What the price was last worked out for. */
  priced?: Priced | undefined;
}

/** All that a typed volume and weight were typed for. */
export const shippedGoods = (qty: number, otherGoods: string) => `${qty} ${otherGoods}`;

/** As a draft keeps it, or a new one. */
export function openedLine(
  saved: PricingWorkbenchState | undefined,
  { currency, deliveryAddress }: Pick<PricedLine, 'currency' | 'deliveryAddress'>,
): TypedLine {
  if (!saved) {
    const values = { ...emptyPricingWorkbenchState(deliveryAddress), priceLevel: 'suggested' as const };
    return { values, typedFor: {}, costCurrency: undefined, currency };
  }
  const { costItems, typedFor, ...state } = saved;
  const formerAddress = saved.freight.destination || deliveryAddress;
  // A price for another place is none for this one.
  const isOpen = !saved.quotedPrice || portKey(formerAddress) !== portKey(deliveryAddress);
  const values: TypedPricing = { ...state, ...(isOpen && { priceLevel: 'suggested' }) };
  return {
    values,
    typedFor: typedFor && 'each' in typedFor ? typedFor.each : {},
    costCurrency: typedFor?.costCurrency,
    currency,
    costThen: values.priceLevel ? undefined : costItems?.reduce((sum, item) => sum + item.perUnit, 0),
  };
}

/** After a fresh answer: a price of the user's own stays, unless they have the line priced for something else. */
export function answeredLine(
  line: TypedLine,
  priced: Required<Priced> & { quote: ReceiptedQuote },
  isRateChosen: boolean,
): TypedLine {
  const { values, typedFor, priced: last } = line;
  const { base: costCurrency, rate } = priced.quote.exchange;
  // One that the user has just set or asked for: rates that move by themselves change no agreed price.
  const isOtherRate = isRateChosen && last?.quote?.exchange.rate !== rate;
  const isOpen = !values.quotedPrice || isOtherRate || (last && isPricedAnew(last, priced));
  return {
    ...line,
    ...(isOpen &&
      !values.priceLevel && {
        values: { ...values, quotedPrice: '', priceLevel: 'suggested' },
        costThen: undefined,
      }),
    typedFor: typedForCosts(typedFor, costCurrency),
    costCurrency,
    priced,
  };
}
