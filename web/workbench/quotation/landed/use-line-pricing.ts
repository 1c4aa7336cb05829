import { useQuery } from '@tanstack/react-query';
import { useLayoutEffect, useState } from 'react';
import { termForDelivery } from '../../../../shared/pricing/delivery-places.ts';
import type { Incoterm } from '../../../../shared/pricing/incoterm-fees.ts';
import { missingCostsOf } from '../../../../shared/pricing/missing-costs.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import { packingForQuantity } from '../../../../shared/pricing/packing.ts';
import { type PriceBlocker, priceBlockers } from '../../../../shared/pricing/price-blockers.ts';
import type { PriceConfirmation } from '../../../../shared/pricing/price-decision.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import { quoteRouteIssue } from '../../../../shared/pricing/quote-route.ts';
import type { ProductInput } from '../../../../shared/products/product.ts';
import {
  emptyPricingWorkbenchState,
  type PricingWorkbenchState,
} from '../../../../shared/quotation/pricing-state.ts';
import { queries } from '../../../api/query-table.ts';
import {
  type FreightTotals,
  movedTo,
  type PricedLine,
  reportedState,
  requestOf,
  routeField,
  type TypedPricing,
  typedAmount,
} from './pricing-state.ts';
import { isPricedAnew, type PriceSubject, priceAt, priceSubject } from './quoted-price.ts';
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

/** One line of a quotation while its price is found. */
export function useLinePricing(needs: LinePricingNeeds) {
  const { productId, product, qty, currency, deliveryPlace, deliveryAddress, incoterm = 'FOB' } = needs;
  const { initialState } = needs;
  const { data: settings, isError } = useQuery(queries.workbenchSettings);
  const [state, setState] = useState<TypedPricing>(() => startOf(initialState, deliveryAddress));
  const [exchangePending, setExchangePending] = useState(false);

  const [place, setPlace] = useState({ deliveryPlace, deliveryAddress });
  if (place.deliveryPlace !== deliveryPlace || place.deliveryAddress !== deliveryAddress) {
    setPlace({ deliveryPlace, deliveryAddress });
    setState((typed) => movedTo(typed, needs));
  }
  const [pricedIn, setPricedIn] = useState(currency);
  if (pricedIn !== currency) {
    setPricedIn(currency);
    // The same figure in another currency is another price, and would be taken for this one when no rate is known.
    setState((typed) => ({ ...typed, quotedPrice: '' }));
  }

  const totals = needs.freightTotals ?? packingForQuantity(product, qty);
  const allowsCustomMargin = settings?.business.marginTiers.allowCustom ?? false;
  const term = termForDelivery(deliveryPlace, state.incoterm ?? incoterm);
  const askedWith = (typed: TypedPricing, quantity = qty) =>
    requestOf(typed, { ...needs, qty: quantity, incoterm: term, totals, allowsCustomMargin });
  const { request, fault } = askedWith(state);
  const calculation = useLandedQuote({
    productId,
    product,
    request: settings || isError ? request : undefined,
    paymentTerms: needs.paymentTerms,
  });
  const { quote, isCurrent, isWaiting, error } = calculation;

  const subjectOf = (asked: LandedQuoteRequest) =>
    priceSubject(asked, product, state.freightTotalsMode === 'manual');
  const [priced, setPriced] = useState<{ subject: PriceSubject; quote?: ReceiptedQuote | undefined }>();
  if (!priced && request && (settings || isError)) setPriced({ subject: subjectOf(request) });
  // A new result: quoted-price.ts says whether it brings another price.
  if (priced && request && isCurrent && quote && priced.quote !== quote) {
    const next = { subject: subjectOf(request), quote };
    // One that the user has just set or asked for: rates that move by themselves change no agreed price.
    const isOtherRate = exchangePending && priced.quote?.exchangeRate?.rate !== quote.exchangeRate?.rate;
    const isOpen = !state.quotedPrice || isOtherRate || isPricedAnew(priced, next);
    const level = isOpen ? 'suggested' : state.priceLevel;
    setPriced(next);
    if (level) setState({ ...state, quotedPrice: String(priceAt(quote, level)), priceLevel: level });
  }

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

  const [agreed, setAgreed] = useState<{
    quote: ReceiptedQuote;
    price: string;
    customerId: string | undefined;
  }>();
  const { customerId } = needs;
  const [wasConfirmed, setWasConfirmed] = useState(false);
  const canConfirm = isCurrent && blockers.length === 0;
  const isConfirmed =
    canConfirm &&
    agreed?.quote === quote &&
    agreed?.price === state.quotedPrice &&
    agreed?.customerId === customerId;
  // For good: the same price typed again is another decision.
  if (agreed && !isConfirmed) setAgreed(undefined);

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
  }, [isConfirmed]);

  const reported = reportedState(state, term, isConfirmed ? quote?.costItems : undefined);
  useLayoutEffect(() => needs.onStateChange?.(reported), [JSON.stringify(reported)]);

  function edit(changes: Partial<TypedPricing>) {
    const isOwnPrice = changes.quotedPrice !== undefined;
    setState((typed) => ({ ...typed, ...(isOwnPrice && { priceLevel: undefined }), ...changes }));
  }

  return {
    ...calculation,
    state,
    edit,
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
      if (!canConfirm || !quote) return;
      setAgreed({ quote, price: state.quotedPrice, customerId });
      setWasConfirmed(true);
    },
    apply({ qty: quantity, unitPrice, calculation: taken }: Scenario) {
      const next = {
        ...state,
        quotedPrice: String(unitPrice),
        priceLevel: undefined,
        discountPercent: '',
        ...(taken && {
          concession: taken.concession,
          capitalDays: taken.capitalDays,
          capitalRatePercent: taken.capitalRatePercent,
          ...(state.freightTotalsMode === 'manual' && taken.freight && { freight: taken.freight }),
        }),
      };
      setState(next);
      // It was worked out for what is asked next.
      const asked = askedWith(next, quantity).request;
      if (asked) setPriced({ subject: subjectOf(asked), quote: priced?.quote });
      if (quantity !== qty) needs.onQtyChange?.(quantity);
    },
  };
}

export type LinePricing = ReturnType<typeof useLinePricing>;

function startOf(saved: PricingWorkbenchState | undefined, deliveryAddress: string): TypedPricing {
  if (!saved) return emptyPricingWorkbenchState(deliveryAddress);
  const { costItems, ...state } = saved;
  const { totalCbm, totalKg, ...freight } = saved.freight;
  const isTyped = totalCbm !== undefined || totalKg !== undefined;
  const freightTotalsMode = saved.freightTotalsMode ?? (isTyped ? 'manual' : 'automatic');
  return { ...state, freightTotalsMode, freight: freightTotalsMode === 'manual' ? saved.freight : freight };
}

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
