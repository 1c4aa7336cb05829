import type { Currency } from '../../../../shared/currencies.ts';
import { termForDelivery } from '../../../../shared/pricing/delivery-places.ts';
import type { Incoterm } from '../../../../shared/pricing/incoterm-fees.ts';
import { portKey } from '../../../../shared/pricing/lane-rates.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import type { ProductInput } from '../../../../shared/products/product.ts';
import {
  emptyPricingWorkbenchState,
  type PricingWorkbenchState,
} from '../../../../shared/quotation/pricing-state.ts';
import {
  type LeftOut,
  type PriceOccasion,
  type TypedFor,
  typedForAgreed,
  typedForCosts,
  typedForThisToo,
  valuesFor,
  withTyped,
} from '../../../../shared/quotation/typed-values.ts';
import { type FreightTotals, type PricedLine, requestOf, type TypedPricing } from './pricing-state.ts';
import { isPricedAnew, type Priced, priceSubject } from './quoted-price.ts';

// A line of a quotation while its price is found: what it holds, and what each step of the user and each answer of the server
// makes of it. Nothing here knows of the screen.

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

/** What the line is priced by and doesn't hold itself. */
export interface LineTerms extends PricedLine {
  /** As it stands in a form. */
  product?: ProductInput | undefined;
  /** Products and quantities of the other lines of the shipment. */
  otherGoods?: string | undefined;
  incoterm: Incoterm;
  totals: FreightTotals;
  allowsCustomMargin: boolean;
}

/** A way to a price that was worked out elsewhere: a quantity tier, or a plan for a negotiation. */
export interface Scenario {
  qty: number;
  unitPrice: number;
  calculation?: LandedQuoteRequest;
}

/** All that a typed volume and weight were typed for. */
export const shippedGoods = (qty: number, otherGoods = '') => `${qty} ${otherGoods}`;

function occasionOf({ costCurrency }: TypedLine, terms: LineTerms): PriceOccasion {
  const { qty, otherGoods, deliveryPlace, deliveryAddress } = terms;
  return { qty, goods: shippedGoods(qty, otherGoods), deliveryPlace, deliveryAddress, costCurrency };
}

/** What counts of the line on these terms, what doesn't, and what the server is asked with it. */
export function askedWith(line: TypedLine, terms: LineTerms) {
  const { values, leftOut } = valuesFor(line.values, line.typedFor, occasionOf(line, terms));
  const incoterm = termForDelivery(terms.deliveryPlace, values.incoterm ?? terms.incoterm);
  const asked = requestOf(values, { ...terms, incoterm, costCurrency: line.costCurrency });
  return {
    values,
    leftOut: line.costThen === undefined ? leftOut : newlyLeftOut(leftOut),
    incoterm,
    ...asked,
  };
}

/** Who confirmed the price that the draft holds knew what had been typed for another quantity or way. */
function newlyLeftOut({ quantity: _, way: __, ...others }: LeftOut): LeftOut {
  return others;
}

/** The user has its price in mind for what is asked with it now. */
function pricedAsAsked(line: TypedLine, terms: LineTerms): TypedLine {
  const { request } = askedWith(line, terms);
  if (!request) return line;
  return { ...line, priced: { ...line.priced, subject: priceSubject(request, terms.product) } };
}

/** As a draft keeps it, or a new one. */
export function openedLine(saved: PricingWorkbenchState | undefined, terms: LineTerms): TypedLine {
  const { currency, deliveryPlace, deliveryAddress } = terms;
  if (!saved) {
    const values = { ...emptyPricingWorkbenchState(deliveryAddress), priceLevel: 'suggested' as const };
    return pricedAsAsked({ values, typedFor: {}, costCurrency: undefined, currency }, terms);
  }
  const { costItems, typedFor, incoterm, ...state } = saved;
  const formerAddress = saved.freight.destination || deliveryAddress;
  // A price for another place is none for this one.
  const isOpen = !saved.quotedPrice || portKey(formerAddress) !== portKey(deliveryAddress);
  // Nobody chose the term that comes with the place: at another place another one does.
  const isChosen = incoterm && incoterm !== termForDelivery(deliveryPlace, terms.incoterm);
  const values: TypedPricing = {
    ...state,
    ...(isChosen && { incoterm }),
    ...(isOpen && { priceLevel: 'suggested' }),
  };
  const line: TypedLine = {
    values,
    typedFor: typedFor && 'each' in typedFor ? typedFor.each : {},
    costCurrency: typedFor?.costCurrency,
    currency,
    costThen: values.priceLevel ? undefined : costItems?.reduce((sum, item) => sum + item.perUnit, 0),
  };
  return pricedAsAsked(line, terms);
}

export function editedLine(line: TypedLine, changes: Partial<TypedPricing>, terms: LineTerms): TypedLine {
  const occasion = occasionOf(line, terms);
  if (changes.quotedPrice === undefined) {
    return { ...line, ...withTyped(line.values, line.typedFor, changes, occasion) };
  }
  // A price of the user's own, unless they chose one that was worked out.
  const priceChanges = { priceLevel: undefined, ...changes };
  const typed = withTyped(line.values, line.typedFor, priceChanges, occasion);
  return pricedAsAsked({ ...line, ...typed, currency: terms.currency, costThen: undefined }, terms);
}

/** With a price that was worked out elsewhere, perhaps for another quantity. */
export function lineTaking(
  line: TypedLine,
  { qty, unitPrice, calculation }: Scenario,
  terms: LineTerms,
): TypedLine {
  const { freightTotalsMode } = askedWith(line, terms).values;
  const changes: Partial<TypedPricing> = {
    quotedPrice: String(unitPrice),
    discountPercent: '',
    // What is given way in belongs to the quantity that it was offered for.
    ...(calculation && qty === terms.qty && { concession: calculation.concession }),
    ...(freightTotalsMode === 'manual' && calculation?.freight && { freight: calculation.freight }),
  };
  return editedLine(line, changes, { ...terms, qty });
}

/**
 * What was typed for another quantity, or nobody knows for what, counts for this one too. A price that was agreed on for this
 * quantity stays.
 */
export function lineCounting(line: TypedLine, reason: 'quantity' | 'unsure', terms: LineTerms): TypedLine {
  const { values } = askedWith(line, terms);
  const typedFor = typedForThisToo(values, line.typedFor, occasionOf(line, terms), reason);
  return pricedAsAsked({ ...line, typedFor }, terms);
}

/**
 * What was typed before its port or address had a name belongs to the one that has it now: the user answers for the price,
 * puts it away, or turns to another customer.
 */
export function settledLine(line: TypedLine, terms: LineTerms): TypedLine {
  const { values } = askedWith(line, terms);
  return { ...line, typedFor: typedForAgreed(values, line.typedFor, occasionOf(line, terms)) };
}

/** What the last customer was promised is only reserved for the next one, until the user promises it again. */
export function lineForNextCustomer(line: TypedLine, terms: LineTerms): TypedLine {
  const settled = settledLine(line, terms);
  const { customerRebate, ...reserved } = line.values.concession ?? {};
  if (!customerRebate) return settled;
  return { ...settled, values: { ...line.values, concession: reserved } };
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
