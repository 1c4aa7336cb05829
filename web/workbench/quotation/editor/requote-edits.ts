import type { DocumentParty, DocumentPayload } from '../../../../shared/documents/document-payload.ts';
import { quotedQuantityPrices } from '../../../../shared/documents/quantity-prices.ts';
import { type DeliveryPlace, deliveryForTerm } from '../../../../shared/pricing/delivery-places.ts';
import { portKey } from '../../../../shared/pricing/lane-rates.ts';
import type { PricingWorkbenchState } from '../../../../shared/quotation/pricing-state.ts';
import {
  type QuotationDraftInput,
  quotationTermsSchema,
} from '../../../../shared/quotation/quotation-draft.ts';
import { emptyOcean, typedForAll, valuesFor } from '../../../../shared/quotation/typed-values.ts';

/** A document as its editor has it, without a buyer that nobody touched there. */
export type SourceEdits = Omit<DocumentPayload, 'buyer'> & { buyer?: DocumentParty };

/**
 * A document priced again, with what was changed in its editor since. What was typed for another way is left out here, and
 * the notice names it; for another quantity the line's own panel does so.
 */
export function applyRequoteEdits(
  input: QuotationDraftInput,
  edits?: SourceEdits,
): { input: QuotationDraftInput; notice: string } {
  if (!edits) return { input, notice: '' };
  const { currency, language, loadingPort, showQuantityPrices } = edits;
  const term = edits.lines[0]?.incoterm;
  const isOtherTerm = term !== undefined && term !== input.lines[0]?.pricing.incoterm;
  const deliveryPlace = isOtherTerm ? deliveryForTerm(term) : input.deliveryPlace;
  const destination = destinationOf(input, edits, deliveryPlace);
  const isOtherRoute = !isSame(input.destination, destination) || isOtherPort(input, edits);
  const { rebateSourceDocumentId: rebateSource, buyer, ...source } = input.documentTerms ?? {};
  const buyerMode = source.buyerMode ?? (edits.buyer && 'contact');
  const notices: string[] = [];

  function priced(line: QuotationDraftInput['lines'][number]): QuotationDraftInput['lines'][number] {
    const edited = edits?.lines.find(({ productId }) => productId === line.productId);
    if (!edited) return line;
    const { quantity, unitPrice, incoterm } = edited;
    const { costItems, ...pricing } = line.pricing;
    const isSameWay = incoterm === pricing.incoterm && currency === input.currency && !isOtherRoute;
    const isNewPrice = String(unitPrice) !== pricing.quotedPrice;
    const isAgreed = isNewPrice || (isSameWay && quantity === line.qty);
    // What the customer has read of that larger quantity. A smaller one costs more, also where its tier is that of this order.
    const isOffered = isSameWay && showQuantityPrices && quantity > line.qty;
    const tiers = isOffered ? edited.quantityPrices : [];
    const offered = quotedQuantityPrices(tiers, line.qty, unitPrice).rows.findLast(
      ({ minQty }) => minQty <= quantity,
    );
    return {
      ...line,
      qty: quantity,
      pricing: {
        ...(isOtherRoute ? rerouted(pricing, edited.model) : pricing),
        incoterm,
        // The price of another deal is none for this one.
        quotedPrice: String(isAgreed ? unitPrice : (offered?.unitPrice ?? '')),
      },
    };
  }

  function rerouted(pricing: PricingWorkbenchState, model: string): PricingWorkbenchState {
    const { ocean = emptyOcean } = pricing;
    const source = {
      qty: 0,
      goods: '',
      deliveryPlace: input.deliveryPlace,
      deliveryAddress: input.destination,
      costCurrency: undefined,
    };
    const { values, leftOut } = valuesFor(
      { ...pricing, ocean: { ...ocean, originPort: loadingPort || ocean.originPort } },
      typedForAll(pricing, source),
      { ...source, deliveryPlace, deliveryAddress: destination },
    );
    if (leftOut.way) notices.push(`${model} 按原路线填写的${leftOut.way.join('、')}`);
    return values;
  }

  const terms = Object.entries(edits).filter(([field]) => field in quotationTermsSchema.shape);
  const lines = input.lines.map(priced);
  const edited = {
    ...input,
    currency,
    language,
    destination,
    deliveryPlace,
    showQuantityPrices,
    documentTerms: {
      ...(buyer && { buyer }),
      ...(buyerMode && { buyerMode }),
      ...Object.fromEntries(terms),
      ...(input.conversationId && { buyerSourceConversationId: input.conversationId }),
      ...(rebateSource && { rebateSourceDocumentId: rebateSource }),
    },
    lines,
  };
  return { input: edited, notice: notices.length > 0 ? ` 路线已变，未带入：${notices.join('；')}。` : '' };
}

const isSame = (place: string, other: string) => portKey(place) === portKey(other);
const isOtherPort = ({ documentTerms }: QuotationDraftInput, { loadingPort }: SourceEdits) =>
  !isSame(documentTerms?.loadingPort ?? '', loadingPort);

/** What is delivered on board goes to the port of loading, whatever the document says of the way from there. */
function destinationOf(input: QuotationDraftInput, edits: SourceEdits, deliveryPlace: DeliveryPlace): string {
  const { loadingPort, destination } = edits;
  const wasAtPort = input.deliveryPlace === 'originPort';
  if (deliveryPlace === 'originPort') {
    return wasAtPort && !isOtherPort(input, edits) ? input.destination : loadingPort || destination;
  }
  // Nobody has said yet where it is handed over instead.
  return deliveryPlace !== input.deliveryPlace && isSame(input.destination, destination) ? '' : destination;
}
