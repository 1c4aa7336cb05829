import type { DocumentLine, DocumentPayload } from '../../../shared/documents/document-payload.ts';
import { isSoldAtFactory } from '../../../shared/documents/printed-destination.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { deliveryForTerm, deliveryOf } from '../../../shared/pricing/delivery-places.ts';
import { type Fee, type Incoterm, termFees } from '../../../shared/pricing/incoterm-fees.ts';
import type { OwnerQuote } from '../../../shared/pricing/owner-quote.ts';
import { quoteDecision } from '../../../shared/pricing/price-decision.ts';
import type { PricedProduct } from '../../../shared/pricing/quote-basis.ts';
import { type LandedQuoteRequest, landedQuoteRequestSchema } from '../../../shared/pricing/quote-request.ts';
import type { ShipmentFeeKey, ShipmentFeeTemplate } from '../../../shared/pricing/shipment-fees.ts';
import { typedFee, withoutTypedFees } from '../../../shared/pricing/typed-fees.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import { calculateOwnerQuote } from '../pricing/owner-quote.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';
import { refusingAs } from '../pricing/refusing-as.ts';
import { inShipment, type PricingDecision, type StoredDecision, wholeShipment } from './pricing-decisions.ts';

interface LineToRecalculate {
  lookups: QuoteLookups;
  stored: StoredDecision & { productSnapshot: PricedProduct };
  business: BusinessPricing;
  formerTerm: Incoterm;
  line: DocumentLine;
  payload: DocumentPayload;
  now: Date;
}

/**
 * Prices a line on another term of delivery, at the costs that its quotation rested on. Whoever bears more of the way
 * needs to know what that costs: no fee that the new term brings may be missing. Goods that are handed over somewhere else
 * have another way, which nobody can choose in a document; only if all of them are fetched at the factory there is none.
 */
export async function recalculateLine(
  given: LineToRecalculate,
): Promise<StoredDecision & Pick<PricingDecision, 'costPerUnit' | 'floorPrice' | 'suggestedPrice'>> {
  const { lookups, stored, business, formerTerm, line, payload, now } = given;
  const { incoterm: term, quantity, unitPrice } = line;
  const { productSnapshot: product } = stored;
  const refuse = (reason: string) => {
    throw new DomainError('QUOTE_TERM_FEES_REQUIRED', 422, `改为 ${term} ${reason}`);
  };
  const work = async () => {
    const entered = stored.inputCalculation ?? enteredAmounts(stored.calculation, formerTerm);
    // The page may have left it to us how large the shipment is, and a single line doesn't tell.
    const { totalCbm, totalKg } = stored.calculation?.freight ?? {};
    const ordered = payload.lines.reduce((sum, other) => sum + other.quantity, 0);
    const request = landedQuoteRequestSchema.parse({
      ...inShipment(entered, { quantity: ordered, totalCbm, totalKg }),
      qty: quantity,
      currency: payload.currency,
      incoterm: term,
      deliveryPlace: deliveryForTerm(term),
    });
    const { fees } = await lookups.feeTemplate();
    const open = { term, formerTerm, request, product, fees };
    const early = unknownAtDestination(open);
    if (early) refuse(`需要${early}，当前未配置`);
    const quote = await calculateOwnerQuote({
      lookups,
      product,
      request,
      business,
      isSnapshot: true,
      rate: stored.exchangeRate ?? 1,
    });
    const missing = unknownFees(open, quote);
    if (missing) refuse(`需要${missing}，当前未配置`);
    const { deliveryPlace } = deliveryOf({ ...entered, incoterm: formerTerm });
    if (request.deliveryPlace !== deliveryPlace && !isSoldAtFactory(payload.lines)) {
      const message = `改为 ${term} 后交货地点不同，请回到报价工作台重新确认路线与费用；已编辑的条款会保留`;
      throw new DomainError('QUOTE_RECALCULATE', 422, message);
    }
    return { request, quote };
  };
  const { request, quote } = await refusingAs('QUOTE_TERM_FEES_REQUIRED', work, {
    passesOn: true,
    words: (reason) => `改为 ${term} 无法完成费用核算：${reason}`,
  });
  const confirmation = {
    priceConfirmed: true as const,
    suggestedPrice: quote.tiers.target.unitPrice,
    quotedPrice: unitPrice,
    // The user is asked for it when the review is confirmed.
    belowFloorConfirmed: true,
  };
  return {
    ...stored,
    inputCalculation: request,
    calculation: quote.resolvedCalculation,
    productSnapshot: quote.resolvedProduct,
    costItems: quote.costItems,
    freightSnapshot: quote.freight,
    quantity,
    ...quoteDecision(quote, confirmation, now),
  };
}

/** Older documents kept only what was priced, where a fee that the term leaves out reads as 0. */
function enteredAmounts(calculation: LandedQuoteRequest | undefined, term: Incoterm): LandedQuoteRequest {
  const entered = wholeShipment(landedQuoteRequestSchema.parse(calculation));
  return withoutTypedFees(entered, (fee) => termFees[term].includes(fee));
}

interface OpenTerm {
  term: Incoterm;
  formerTerm: Incoterm;
  request: LandedQuoteRequest;
  product: PricedProduct;
  fees: ShipmentFeeTemplate['fees'];
}

const listed = (labels: (string | false)[]) => labels.filter(Boolean).join('与');

function isUnknown({ request, fees }: OpenTerm, fee: ShipmentFeeKey): boolean {
  return typedFee(request, fee) === undefined && fees[fee].amount === null;
}

function unknownAtDestination(open: OpenTerm): string {
  const { term, request, product } = open;
  const lacksCharges = termFees[term].includes('destinationCharges') && isUnknown(open, 'destinationCharges');
  const lacksDuty = term === 'DDP' && request.dutyRatePercent === undefined && !(product.importDutyRate > 0);
  return listed([lacksCharges && '目的港费用', lacksDuty && '关税']);
}

/** The first that is missing, in the words of the refusal. What the former term bore already is not asked for again. */
function unknownFees(open: OpenTerm, { freight }: OwnerQuote): string {
  const { term, formerTerm, request, product } = open;
  const { inland, ocean } = freight.coverage;
  const carries = (fee: Fee) => termFees[term].includes(fee);
  const isNew = (fee: Fee) => carries(fee) && !termFees[formerTerm].includes(fee);
  if (carries('freightCost') && !ocean.included) return '海运费';
  if (inland.required && !inland.included) return '内陆运费';
  if (carries('insurance') && request.insuranceRatePercent === undefined && !(product.insuranceRate > 0)) {
    return '保险费率';
  }
  if (carries('lastMile') && isUnknown(open, 'lastMile')) return '末端配送费用';
  const charges = { exportCustoms: '出口报关', portCharges: '起运港杂费', loadingCost: '装船费' } as const;
  const missing = listed(
    Object.entries(charges).map(([fee, label]) => {
      const key = fee as keyof typeof charges;
      return isNew(key) && isUnknown(open, key) && label;
    }),
  );
  if (missing) return missing;
  return isNew('unloadingCost') && !(product.unloadingCost > 0) ? '目的地卸货费用' : '';
}
