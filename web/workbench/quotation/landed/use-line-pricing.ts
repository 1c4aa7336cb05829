import { useQuery } from '@tanstack/react-query';
import { useLayoutEffect, useState } from 'react';
import { termForDelivery } from '../../../../shared/pricing/delivery-places.ts';
import type { Incoterm } from '../../../../shared/pricing/incoterm-fees.ts';
import { missingCostsOf } from '../../../../shared/pricing/missing-costs.ts';
import { packingForQuantity } from '../../../../shared/pricing/packing.ts';
import { type PriceBlocker, priceBlockers } from '../../../../shared/pricing/price-blockers.ts';
import type { PriceConfirmation } from '../../../../shared/pricing/price-decision.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import { quoteRouteIssue } from '../../../../shared/pricing/quote-route.ts';
import type { ProductInput } from '../../../../shared/products/product.ts';
import type { PricingWorkbenchState } from '../../../../shared/quotation/pricing-state.ts';
import {
  typedForAgreed,
  typedForThisToo,
  valuesFor,
  withTyped,
} from '../../../../shared/quotation/typed-values.ts';
import { queries } from '../../../api/query-table.ts';
import { ApiError } from '../../../api/request.ts';
import {
  type FreightTotals,
  type PricedLine,
  reportedState,
  requestOf,
  routeField,
  type TypedPricing,
  typedAmount,
} from './pricing-state.ts';
import { costsOf, type Priced, priceSubject, priceText } from './quoted-price.ts';
import { answeredLine, openedLine, shippedGoods, type TypedLine } from './typed-line.ts';
import { useAgreedPrice } from './use-agreed-price.ts';
import { useLandedQuote } from './use-landed-quote.ts';

/** The price that the user answers for, with what it was worked out from. */
export interface ConfirmedPrice {
  calculation: LandedQuoteRequest;
  confirmation: PriceConfirmation;
  /** To be asked about once more before a document is made. */
  belowFloor: boolean;
}

export interface LinePricingNeeds extends PricedLine {
  /** Of a saved product. */
  productId?: string | undefined;
  /** As it stands in a form: priced instead of the saved one. */
  product?: ProductInput | undefined;
  /** Products and quantities of the other lines of the shipment. */
  otherGoods?: string | undefined;
  freightTotals?: FreightTotals | undefined;
  incoterm?: Incoterm | undefined;
  paymentTerms?: string | undefined;
  /** Whom the price is for: nobody has answered for it before another customer. */
  customerId?: string | undefined;
  /** To go on from; another one needs a panel of its own. */
  initialState?: PricingWorkbenchState | undefined;
  onStateChange?: ((state: PricingWorkbenchState) => void) | undefined;
  /** Null withdraws the price: something it rests on has changed. */
  onConfirm?: ((price: ConfirmedPrice | null) => void) | undefined;
  onQtyChange?: ((qty: number) => void) | undefined;
}

/** A way to a price that was worked out elsewhere: a quantity tier, or a plan for a negotiation. */
export interface Scenario {
  qty: number;
  unitPrice: number;
  calculation?: LandedQuoteRequest;
}

/**
 * One line of a quotation while its price is found. Kept are what the user typed (typed-line.ts) and what they agreed to;
 * request, price and all that is missing follow from that, from the quotation around it and from the last answer.
 */
export function useLinePricing(needs: LinePricingNeeds) {
  const { productId, product, qty, currency, deliveryPlace, deliveryAddress, incoterm = 'FOB' } = needs;
  const { otherGoods = '' } = needs;
  const { data: settings, isError } = useQuery(queries.workbenchSettings);
  const allowsCustomMargin = settings?.business.marginTiers.allowCustom ?? false;
  const totals = needs.freightTotals ?? packingForQuantity(product, qty);

  const occasionOf = ({ costCurrency }: Pick<TypedLine, 'costCurrency'>, quantity = qty) => ({
    qty: quantity,
    goods: shippedGoods(quantity, otherGoods),
    deliveryPlace,
    deliveryAddress,
    costCurrency,
  });
  const askedWith = (values: TypedPricing, { costCurrency }: TypedLine, quantity = qty) =>
    requestOf(values, {
      ...needs,
      qty: quantity,
      incoterm: termForDelivery(deliveryPlace, values.incoterm ?? incoterm),
      totals,
      allowsCustomMargin,
      costCurrency,
    });
  const askedAt = (next: TypedLine, quantity = qty) =>
    askedWith(valuesFor(next.values, next.typedFor, occasionOf(next, quantity)).values, next, quantity)
      .request;
  /** The user has this price in mind for what is asked with it. */
  const pricedFor = (request: LandedQuoteRequest | undefined, last?: Priced) =>
    request ? { ...last, subject: priceSubject(request, product) } : last;

  const [line, setLine] = useState((): TypedLine => {
    const opened = openedLine(needs.initialState, needs);
    return { ...opened, priced: pricedFor(askedAt(opened)) };
  });
  const [exchangePending, setExchangePending] = useState(false);

  const occasion = occasionOf(line);
  const { values, leftOut } = valuesFor(line.values, line.typedFor, occasion);
  const term = termForDelivery(deliveryPlace, values.incoterm ?? incoterm);
  const { request, fault } = askedWith(values, line);
  const calculation = useLandedQuote({
    productId,
    product,
    request: settings || isError ? request : undefined,
    paymentTerms: needs.paymentTerms,
  });
  const { asked, isCurrent, isWaiting, error } = calculation;
  // What the server said last stays until it has answered again.
  const quote = calculation.quote ?? line.priced?.quote;
  const state = { ...values, quotedPrice: priceText({ ...line, ...values }, quote, currency) };

  const otherCurrency = error instanceof ApiError ? error.costCurrency : undefined;
  useLayoutEffect(() => {
    if (otherCurrency) setLine((last) => ({ ...last, costCurrency: otherCurrency }));
  }, [otherCurrency]);
  useLayoutEffect(() => {
    if (!request || !isCurrent || !quote) return;
    const answer = { subject: priceSubject(request, product), quote };
    setLine((last) => answeredLine(last, answer, exchangePending));
  }, [isCurrent, quote]);

  const missingCosts = quote ? missingCostsOf(quote) : [];
  const routeIssue = request && quoteRouteIssue(request, deliveryAddress);
  const blockers = [
    ...priceBlockers({
      loading: isWaiting,
      error: fault ?? error?.message,
      hasQuote: quote !== undefined,
      routeIssue,
      // After a failure the quote is the last one: what it lacked may be filled in by now.
      missingCosts: fault || error ? [] : missingCosts,
      exchangePending,
      price: state.quotedPrice,
    }).map((blocker) =>
      blocker.key === 'route' ? { ...blocker, field: routeField(state, deliveryPlace) } : blocker,
    ),
    // Nobody can pack a quantity that is still to be typed.
    ...(deliveryPlace === 'factory' || qty === 0 ? [] : packingBlockers(state, totals)),
  ];

  const { isConfirmed, wasConfirmed, agree } = useAgreedPrice({
    offer: quote && JSON.stringify([asked, costsOf(quote), state.quotedPrice, needs.customerId]),
    // While the same is asked once more, it holds until the answer says otherwise.
    isWhole: blockers.every(({ key }) => key === 'loading'),
  });
  const quotedPrice = typedAmount(state.quotedPrice);
  useLayoutEffect(() => {
    if (!isConfirmed || !quote || !request || quotedPrice === null) {
      needs.onConfirm?.(null);
      return;
    }
    const { target, floor } = quote.tiers;
    needs.onConfirm?.({
      calculation: request,
      confirmation: {
        priceConfirmed: true,
        suggestedPrice: target.unitPrice,
        quotedPrice,
        belowFloorConfirmed: false,
        ...(quote.exchangeToken && { exchangeToken: quote.exchangeToken }),
      },
      belowFloor: quotedPrice < floor.unitPrice,
    });
  }, [isConfirmed, quote?.exchangeToken]);

  const { costCurrency } = line;
  const typed = {
    ...line.values,
    freight: { ...line.values.freight, destination: deliveryAddress },
    quotedPrice: state.quotedPrice,
  };
  const reported = reportedState(typed, term, isConfirmed ? quote?.costItems : undefined, line);
  useLayoutEffect(() => needs.onStateChange?.(reported), [JSON.stringify(reported)]);

  function edit(changes: Partial<TypedPricing>) {
    const ownPrice = changes.quotedPrice !== undefined && { priceLevel: undefined };
    setLine((last) => ({
      ...last,
      ...withTyped(last.values, last.typedFor, { ...ownPrice, ...changes }, occasion),
      ...(ownPrice && { currency, costThen: undefined, priced: pricedFor(request, last.priced) }),
    }));
  }

  return {
    ...calculation,
    quote,
    state,
    edit,
    /** That typed costs are in, as far as anybody has said. */
    costCurrency,
    /** What a unit cost when the price was confirmed, if that is another cost by now. */
    formerCost: quote && isOtherCost(line.costThen, quote.costPerUnit) ? line.costThen : undefined,
    /** What was typed for something else, by what that was. */
    leftOut,
    /** Takes it for this occasion too. A price that was agreed on for this quantity stays. */
    keep(reason: 'quantity' | 'unsure') {
      setLine((last) => {
        const next = { ...last, typedFor: typedForThisToo(values, last.typedFor, occasion, reason) };
        return { ...next, priced: pricedFor(askedAt(next), last.priced) };
      });
    },
    settings,
    term,
    totals,
    request,
    fault,
    routeIssue,
    /** Whether the price lacks something that has to be paid. */
    isIncomplete: missingCosts.length > 0,
    allowsCustomMargin,
    quotedPrice,
    blockers,
    setExchangePending,
    isConfirmed,
    wasConfirmed,
    confirm() {
      if (!isCurrent || blockers.length > 0) return;
      agree();
      setLine((last) => ({ ...last, typedFor: typedForAgreed(values, last.typedFor, occasion) }));
    },
    apply({ qty: quantity, unitPrice, calculation: taken }: Scenario) {
      const changes: Partial<TypedPricing> = {
        quotedPrice: String(unitPrice),
        priceLevel: undefined,
        discountPercent: '',
        // What is given way in belongs to the quantity that it was offered for.
        ...(taken && quantity === qty && { concession: taken.concession }),
        ...(state.freightTotalsMode === 'manual' && taken?.freight && { freight: taken.freight }),
      };
      setLine((last) => {
        const typed = withTyped(last.values, last.typedFor, changes, occasionOf(last, quantity));
        const next = { ...last, ...typed, currency, costThen: undefined };
        return { ...next, priced: pricedFor(askedAt(next, quantity), last.priced) };
      });
      if (quantity !== qty) needs.onQtyChange?.(quantity);
    },
  };
}

export type LinePricing = ReturnType<typeof useLinePricing>;

/** Costs were kept item by item, each rounded. */
const isOtherCost = (then: number | undefined, now: number) =>
  then !== undefined && Math.abs(then - now) > 0.001;

function packingBlockers(
  { freightTotalsMode, freight }: TypedPricing,
  totals: FreightTotals,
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
