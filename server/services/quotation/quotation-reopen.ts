import { dateAfter } from '../../../shared/calendar-day.ts';
import type { DocumentLine } from '../../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { documentValidity } from '../../../shared/documents/validity.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  type DeliveryPlace,
  deliveryForTerm,
  deliveryOf,
  termForDelivery,
} from '../../../shared/pricing/delivery-places.ts';
import { shipmentPacking } from '../../../shared/pricing/packing.ts';
import { type LandedQuoteRequest, landedQuoteRequestSchema } from '../../../shared/pricing/quote-request.ts';
import { withoutSupplierPrice } from '../../../shared/pricing/typed-fees.ts';
import {
  emptyPricingWorkbenchState,
  type PricingWorkbenchState,
} from '../../../shared/quotation/pricing-state.ts';
import {
  type QuotationTerms,
  quotationDraftInputSchema,
  quotationTermsSchema,
} from '../../../shared/quotation/quotation-draft.ts';
import type { ReopenedQuotation } from '../../../shared/quotation/quotation-request.ts';
import { hasTypedValues, typedForAll, valuesFor } from '../../../shared/quotation/typed-values.ts';
import { cutText } from '../../../shared/text.ts';
import type { DocumentDetails } from '../../db/documents/document-rows.ts';
import {
  type StoredDecision,
  storedDecisions,
  wholeShipment,
  withoutPackingTotals,
} from '../documents/pricing-decisions.ts';
import { generatedRebates, removeGeneratedRebates } from './generated-rebates.ts';

/**
 * Takes a document back to be priced again with today's costs. What its owner typed comes along as long as it is for the
 * same, and its prices as numbers to look at: none is confirmed, and the document stays as it is.
 */
export function quotationReopen(
  source: Pick<TradeDocument, 'id' | 'number' | 'conversationId' | 'payload'>,
  details: DocumentDetails,
  validityDays: number,
  today: string,
): ReopenedQuotation {
  const { payload, conversationId } = source;
  const decisions = storedDecisions(details);
  const rebates = generatedRebates(source, details);
  const delivery = deliveryOfSource(payload, decisions[0]);
  const reopened = { ...delivery, ...shipmentOf(payload, decisions) };
  const lines = payload.lines.map((line, index) => reopenedLine(line, decisions[index], reopened));
  const { currency, language, showQuantityPrices } = payload;
  const { success, data: input } = quotationDraftInputSchema.safeParse({
    title: cutText(`${source.number} · 重新报价`, 160),
    conversationId,
    currency,
    language,
    ...delivery,
    documentTerms: {
      ...termsOf(payload),
      ...buyerOf(payload, details),
      buyerSourceConversationId: conversationId,
      ...(documentValidity(source, today).expired && { validUntil: dateAfter(today, validityDays) }),
      ...(rebates.length > 0 && {
        shippingTerms: removeGeneratedRebates(payload.shippingTerms, rebates),
        rebateSourceDocumentId: source.id,
      }),
    },
    showQuantityPrices,
    lines: lines.map(({ productId, qty, pricing }) => ({ productId, qty, pricing })),
  });
  if (!success) {
    const message = '这份旧单据的核算参数不完整，请到原单据核对产品后再报价';
    throw new DomainError('QUOTE_REOPEN_INVALID', 422, message);
  }
  const notice = lines.every(({ isComplete }) => isComplete)
    ? '已带入原报价参数与单据条款；将按当前成本和运价重新核算，请确认价格后生成新版本。'
    : '旧版本无完整参数：缺少费用快照。已带入客户、产品、数量、原售价与单据条款，请补齐费用并确认价格。';
  const rebateNotice =
    ' 原单对外返点已从新报价条款中移出，现为仅内部预留；请逐项核对并重新选择是否向客户承诺。历史原单不变。';
  const left = lines.flatMap(({ leftOut }) => leftOut);
  const leftNotice = left.length > 0 ? ` 未带入：${left.join('；')}。请按当前情况核对。` : '';
  return { input, notice: notice + leftNotice + (rebates.length > 0 ? rebateNotice : '') };
}

function termsOf(payload: TradeDocument['payload']): object {
  const { buyer: _, ...others } = payload;
  return Object.fromEntries(Object.entries(others).filter(([field]) => field in quotationTermsSchema.shape));
}

/** What was known of the customer then is looked up again. */
function buyerOf({ buyer }: TradeDocument['payload'], { buyerFrom }: DocumentDetails): QuotationTerms {
  if (buyerFrom === 'designation') return { buyer, buyerMode: 'designated' };
  return buyerFrom === 'customer' ? {} : { buyer, buyerMode: 'contact' };
}

/** Where the goods go by now, and all that travels together. */
interface Reopened extends ReturnType<typeof deliveryOfSource> {
  shipmentQty: number;
  /** What the cartons came to; nothing where a product was not kept. */
  packing: ReturnType<typeof shipmentPacking> | undefined;
}

function shipmentOf({ lines }: TradeDocument['payload'], decisions: StoredDecision[]) {
  const packed = lines.map(({ quantity }, index) => {
    const product = decisions[index]?.productSnapshot;
    // The versions that didn't keep it took ordered cartons for pieces.
    return { product: product && { ...product, unit: '' }, quantity };
  });
  return {
    shipmentQty: lines.reduce((sum, { quantity }) => sum + quantity, 0),
    packing: packed.every(({ product }) => product) ? shipmentPacking(packed) : undefined,
  };
}

function reopenedLine(line: DocumentLine, stored: StoredDecision | undefined, reopened: Reopened) {
  const { productId, quantity: qty, unitPrice, incoterm } = line;
  if (!productId) {
    const message = '这份旧单据没有关联产品，请先到产品库补齐后重新报价';
    throw new DomainError('QUOTE_PRODUCT_MISSING', 422, message);
  }
  // A revision may have put another product in its place.
  const inputs = stored?.productId === productId ? shipmentInputs(stored) : undefined;
  const typed = inputs && stored && typedInputs(line, inputs, stored, reopened);
  const pricing: PricingWorkbenchState = {
    ...(typed?.values ?? emptyPricingWorkbenchState(reopened.destination)),
    quotedPrice: String(unitPrice),
    incoterm,
  };
  return { productId, qty, pricing, isComplete: inputs !== undefined, leftOut: typed?.leftOut ?? [] };
}

/** What the owner typed, as far as it still counts, and the names of the rest. */
function typedInputs(
  { quantity: qty, model }: DocumentLine,
  inputs: LandedQuoteRequest,
  { productSnapshot }: StoredDecision,
  { deliveryPlace, destination, shipmentQty, packing }: Reopened,
): { values: PricingWorkbenchState; leftOut: string[] } {
  // Bare amounts are in the currency that the product cost then.
  const { costCurrency = productSnapshot?.costCurrency ?? null, concession } = inputs;
  const state = stateOf(withoutSupplierPrice(withTypedTotals(inputs, packing)));
  const typedAt = { qty, goods: '', costCurrency, deliveryAddress: state.freight.destination };
  const typedFor = typedForAll(state, { ...typedAt, ...deliveryOf(inputs) });
  const deliveryAddress = destination || typedAt.deliveryAddress;
  const { values, leftOut } = valuesFor(state, typedFor, { ...typedAt, deliveryPlace, deliveryAddress });
  const supplierPrice = concession?.exwUnitPrice;
  return {
    values: { ...values, ...(hasTypedValues(values) && { typedFor: { qty, shipmentQty, costCurrency } }) },
    leftOut: [
      ...(supplierPrice === undefined ? [] : [`${model} 当时的供应商特价 ${supplierPrice}`]),
      ...(leftOut.way ?? []).map((name) => `${model} 按原路线填写的${name}`),
    ],
  };
}

/** Earlier versions didn't keep whether a volume was typed: one that the cartons come to was not. */
function withTypedTotals(inputs: LandedQuoteRequest, packing: Reopened['packing']): LandedQuoteRequest {
  const { totalCbm, totalKg } = inputs.freight ?? {};
  const isPacked = !packing || (totalCbm === packing.totalCbm && totalKg === packing.totalKg);
  const { freightTotalsMode = isPacked ? 'automatic' : 'manual' } = inputs;
  return withoutPackingTotals({ ...inputs, freightTotalsMode });
}

/** What the owner entered, with the amounts of the whole shipment. Older documents kept only the line's shares. */
export function shipmentInputs(stored: StoredDecision): LandedQuoteRequest | undefined {
  const entered = landedQuoteRequestSchema.safeParse(stored.inputCalculation);
  if (entered.success) return entered.data;
  const { data } = landedQuoteRequestSchema.safeParse(stored.calculation);
  if (!data) return undefined;
  const whole = wholeShipment(data);
  // What a template or an estimate brought stands there like a typed amount: the costs tell which it was.
  const { costItems } = stored;
  for (const [key, field] of Object.entries(typedItems)) {
    const isTyped = costItems?.some((item) => item.key === key && item.source === 'input') ?? true;
    if (!isTyped) delete whole[field];
  }
  return whole;
}

const typedItems = {
  inland: 'inlandPerOrder',
  customs: 'customsPerOrder',
  port: 'portChargesPerOrder',
  freight: 'freightPerUnit',
  destinationCharges: 'destinationPerOrder',
  lastMile: 'lastMilePerOrder',
} as const;

function stateOf(inputs: LandedQuoteRequest): PricingWorkbenchState {
  const { freight, ocean, capitalDays, capitalRatePercent, customMargin, concession } = inputs;
  const texts = <Field extends keyof LandedQuoteRequest>(...fields: Field[]) =>
    Object.fromEntries(
      fields.flatMap((field) => (inputs[field] === undefined ? [] : [[field, String(inputs[field])]])),
    ) as { [Name in Field]?: string };
  const { customerRebate: _, ...reserved } = concession ?? {};
  const hasTotals = freight?.totalCbm !== undefined || freight?.totalKg !== undefined;
  return {
    ...emptyPricingWorkbenchState(),
    ...(freight && { freight }),
    freightTotalsMode: hasTotals ? 'manual' : 'automatic',
    ...(ocean && { ocean }),
    capitalDays,
    capitalRatePercent,
    customMargin: customMargin === undefined ? '' : String(customMargin),
    // What was promised to the customer is only reserved from here on.
    ...(Object.keys(reserved).length > 0 && { concession: reserved }),
    overrides: texts(
      'inlandPerOrder',
      'customsPerOrder',
      'portChargesPerOrder',
      'freightPerUnit',
      'insuranceRatePercent',
    ),
    ...texts('destinationPerOrder', 'lastMilePerOrder', 'dutyRatePercent'),
  };
}

/**
 * The place is that which was chosen, unless the document has been changed to a term that it doesn't allow. Once goods that
 * were to go by sea are delivered on board, they go to the port of loading.
 */
function deliveryOfSource(
  { lines, destination }: TradeDocument['payload'],
  decision: StoredDecision = {},
): { deliveryPlace: DeliveryPlace; destination: string } {
  const incoterm = lines[0]?.incoterm ?? 'FOB';
  const { data } = landedQuoteRequestSchema.safeParse(decision.inputCalculation ?? decision.calculation);
  const place = data?.deliveryPlace;
  const isChosen = place && termForDelivery(place, data.incoterm) === incoterm;
  const deliveryPlace = isChosen ? place : deliveryForTerm(incoterm);
  if (deliveryPlace !== 'originPort') return { deliveryPlace, destination };
  return { deliveryPlace, destination: data?.ocean?.originPort || destination };
}
