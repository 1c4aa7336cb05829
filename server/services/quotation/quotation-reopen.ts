import { dateAfter } from '../../../shared/calendar-day.ts';
import type { DocumentLine } from '../../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { documentValidity } from '../../../shared/documents/validity.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  type DeliveryPlace,
  deliveryForTerm,
  termForDelivery,
} from '../../../shared/pricing/delivery-places.ts';
import { type LandedQuoteRequest, landedQuoteRequestSchema } from '../../../shared/pricing/quote-request.ts';
import {
  emptyPricingWorkbenchState,
  type PricingWorkbenchState,
} from '../../../shared/quotation/pricing-state.ts';
import {
  quotationDraftInputSchema,
  quotationTermsSchema,
} from '../../../shared/quotation/quotation-draft.ts';
import type { ReopenedQuotation } from '../../../shared/quotation/quotation-request.ts';
import { cutText } from '../../../shared/text.ts';
import type { DocumentDetails } from '../../db/documents/document-rows.ts';
import { type StoredDecision, storedDecisions, wholeShipment } from '../documents/pricing-decisions.ts';
import { generatedRebates, removeGeneratedRebates } from './generated-rebates.ts';

/**
 * Takes a document back to be priced again with today's costs. Its prices come along as numbers to look at: none is
 * confirmed, and the document stays as it is.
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
  const { deliveryPlace, destination } = deliveryOfSource(payload, decisions[0]);
  const lines = payload.lines.map((line, index) => reopenedLine(line, decisions[index], destination));
  const { currency, language, showQuantityPrices } = payload;
  const { success, data: input } = quotationDraftInputSchema.safeParse({
    title: cutText(`${source.number} · 重新报价`, 160),
    conversationId,
    currency,
    language,
    deliveryPlace,
    destination,
    documentTerms: {
      ...termsOf(payload),
      buyerSourceConversationId: conversationId,
      ...(documentValidity(source, today).expired && { validUntil: dateAfter(today, validityDays) }),
      ...(rebates.length > 0 && {
        shippingTerms: removeGeneratedRebates(payload.shippingTerms, rebates),
        rebateSourceDocumentId: source.id,
      }),
    },
    showQuantityPrices,
    lines: lines.map(({ isComplete: _, ...line }) => line),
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
  return { input, notice: notice + (rebates.length > 0 ? rebateNotice : '') };
}

function termsOf(payload: TradeDocument['payload']): object {
  return Object.fromEntries(Object.entries(payload).filter(([field]) => field in quotationTermsSchema.shape));
}

function reopenedLine(line: DocumentLine, stored: StoredDecision | undefined, destination: string) {
  const { productId, quantity: qty, unitPrice, incoterm } = line;
  if (!productId) {
    const message = '这份旧单据没有关联产品，请先到产品库补齐后重新报价';
    throw new DomainError('QUOTE_PRODUCT_MISSING', 422, message);
  }
  // A revision may have put another product in its place.
  const inputs = stored?.productId === productId ? shipmentInputs(stored) : undefined;
  const pricing: PricingWorkbenchState = {
    ...emptyPricingWorkbenchState(destination),
    ...(inputs && stateOf(inputs, destination)),
    quotedPrice: typed(unitPrice),
    incoterm,
  };
  return { productId, qty, pricing, isComplete: inputs !== undefined };
}

/** What the owner entered, with the amounts of the whole shipment. Older documents kept only the line's shares. */
function shipmentInputs({ inputCalculation, calculation }: StoredDecision): LandedQuoteRequest | undefined {
  const entered = landedQuoteRequestSchema.safeParse(inputCalculation);
  if (entered.success) return entered.data;
  const { data } = landedQuoteRequestSchema.safeParse(calculation);
  return data && wholeShipment(data);
}

function stateOf(inputs: LandedQuoteRequest, destination: string): Partial<PricingWorkbenchState> {
  const { freight, ocean, capitalDays, capitalRatePercent, customMargin, concession } = inputs;
  const texts = <Field extends keyof LandedQuoteRequest>(...fields: Field[]) =>
    Object.fromEntries(
      fields.flatMap((field) => (inputs[field] === undefined ? [] : [[field, typed(Number(inputs[field]))]])),
    ) as { [Name in Field]?: string };
  const { customerRebate: _, ...reserved } = concession ?? {};
  return {
    ...(freight && { freight: { ...freight, ...(destination && { destination }) } }),
    ...(ocean && { ocean }),
    capitalDays,
    capitalRatePercent,
    customMargin: customMargin === undefined ? '' : typed(customMargin),
    // What was promised to the customer is only reserved from here on.
    ...(concession && { concession: reserved }),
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

const typed = (amount: number) => String(amount);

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
