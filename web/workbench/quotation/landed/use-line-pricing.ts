import { useQuery } from '@tanstack/react-query';
import { useLayoutEffect, useRef, useState } from 'react';
import type { Incoterm } from '../../../../shared/pricing/incoterm-fees.ts';
import { missingCostsOf } from '../../../../shared/pricing/missing-costs.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import { packingForQuantity } from '../../../../shared/pricing/packing.ts';
import type { PriceConfirmation } from '../../../../shared/pricing/price-decision.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import { quoteRouteIssue } from '../../../../shared/pricing/quote-route.ts';
import type { ProductInput } from '../../../../shared/products/product.ts';
import type { PricingWorkbenchState } from '../../../../shared/quotation/pricing-state.ts';
import { queries } from '../../../api/query-table.ts';
import { ApiError } from '../../../api/request.ts';
import { lineBlockers } from './line-blockers.ts';
import {
  type FreightTotals,
  type PricedLine,
  reportedState,
  type TypedPricing,
  typedAmount,
} from './pricing-state.ts';
import { costsOf, priceSubject, priceText } from './quoted-price.ts';
import {
  answeredLine,
  askedWith,
  editedLine,
  type LineTerms,
  lineCounting,
  lineForNextCustomer,
  lineTaking,
  openedLine,
  type Scenario,
  settledLine,
} from './typed-line.ts';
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

/**
 * One line of a quotation while its price is found. Kept are what the user typed (typed-line.ts) and what they agreed to;
 * request, price and all that is missing follow from that, from the quotation around it and from the last answer.
 */
export function useLinePricing(needs: LinePricingNeeds) {
  const { productId, product, qty, currency, deliveryAddress } = needs;
  const { data: settings, isError } = useQuery(queries.workbenchSettings);
  const terms: LineTerms = {
    ...needs,
    incoterm: needs.incoterm ?? 'FOB',
    totals: needs.freightTotals ?? packingForQuantity(product, qty),
    allowsCustomMargin: settings?.business.marginTiers.allowCustom ?? false,
  };

  const [line, setLine] = useState(() => openedLine(needs.initialState, terms));
  const [exchangePending, setExchangePending] = useState(false);
  const { values, leftOut, incoterm: term, request, fault } = askedWith(line, terms);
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
  const quotedPrice = typedAmount(state.quotedPrice);

  const otherCurrency = error instanceof ApiError ? error.costCurrency : undefined;
  useLayoutEffect(() => {
    if (otherCurrency) setLine((last) => ({ ...last, costCurrency: otherCurrency }));
  }, [otherCurrency]);
  useLayoutEffect(() => {
    if (!request || !isCurrent || !quote) return;
    const answer = { subject: priceSubject(request, product), quote };
    setLine((last) => answeredLine(last, answer, exchangePending));
  }, [isCurrent, quote]);

  const routeIssue = request && quoteRouteIssue(request, deliveryAddress);
  const failure = fault ?? error?.message;
  const check = { state, quote, isWaiting, fault: failure, routeIssue, exchangePending };
  const blockers = lineBlockers(check, terms);
  const { isConfirmed, wasConfirmed, agree } = useAgreedPrice({
    offer: quote && JSON.stringify([asked, costsOf(quote), state.quotedPrice, needs.customerId]),
    // While the same is asked once more, it holds until the answer says otherwise.
    isWhole: blockers.every(({ key }) => key === 'loading'),
  });
  useLayoutEffect(() => {
    const isAnswered = isConfirmed && quote && request && quotedPrice !== null;
    needs.onConfirm?.(isAnswered ? confirmedPrice(request, quote, quotedPrice) : null);
  }, [isConfirmed, quote?.exchangeToken]);

  const typed = {
    ...line.values,
    freight: { ...line.values.freight, destination: deliveryAddress },
    quotedPrice: state.quotedPrice,
  };
  const costItems = isConfirmed ? quote?.costItems : undefined;
  const reported = reportedState(typed, term, costItems, settledLine(line, terms));
  useLayoutEffect(() => needs.onStateChange?.(reported), [JSON.stringify(reported)]);

  // The next customer's place has no name yet.
  const { customerId } = needs;
  const last = useRef({ customerId, terms });
  useLayoutEffect(() => {
    const former = last.current;
    last.current = { customerId, terms };
    if (former.customerId === customerId) return;
    const turned = former.customerId ? lineForNextCustomer : settledLine;
    setLine((now) => turned(now, former.terms));
  });

  return {
    ...calculation,
    quote,
    state,
    edit: (changes: Partial<TypedPricing>) => setLine((last) => editedLine(last, changes, terms)),
    /** That typed costs are in, as far as anybody has said. */
    costCurrency: line.costCurrency,
    /** What a unit cost when the price was confirmed, if that is another cost by now. */
    formerCost: quote && isOtherCost(line.costThen, quote.costPerUnit) ? line.costThen : undefined,
    /** What was typed for something else, by what that was. */
    leftOut,
    /** Takes it for this occasion too. */
    keep: (reason: 'quantity' | 'unsure') => setLine((last) => lineCounting(last, reason, terms)),
    settings,
    term,
    totals: terms.totals,
    request,
    fault,
    routeIssue,
    /** Whether the price lacks something that has to be paid. */
    isIncomplete: quote !== undefined && missingCostsOf(quote).length > 0,
    allowsCustomMargin: terms.allowsCustomMargin,
    quotedPrice,
    blockers,
    setExchangePending,
    isConfirmed,
    wasConfirmed,
    confirm() {
      if (!isCurrent || blockers.length > 0) return;
      agree();
      setLine((last) => settledLine(last, terms));
    },
    apply(scenario: Scenario) {
      setLine((last) => lineTaking(last, scenario, terms));
      if (scenario.qty !== qty) needs.onQtyChange?.(scenario.qty);
    },
  };
}

export type LinePricing = ReturnType<typeof useLinePricing>;

function confirmedPrice(
  calculation: LandedQuoteRequest,
  { tiers: { target, floor }, exchangeToken }: ReceiptedQuote,
  quotedPrice: number,
): ConfirmedPrice {
  return {
    calculation,
    confirmation: {
      priceConfirmed: true,
      suggestedPrice: target.unitPrice,
      quotedPrice,
      belowFloorConfirmed: false,
      ...(exchangeToken && { exchangeToken }),
    },
    belowFloor: quotedPrice < floor.unitPrice,
  };
}

/** Costs were kept item by item, each rounded. */
const isOtherCost = (then: number | undefined, now: number) =>
  then !== undefined && Math.abs(then - now) > 0.001;
