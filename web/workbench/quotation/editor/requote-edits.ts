import type { DocumentPayload } from '../../../../shared/documents/document-payload.ts';
import { type DeliveryPlace, deliveryForTerm } from '../../../../shared/pricing/delivery-places.ts';
import { portKey } from '../../../../shared/pricing/lane-rates.ts';
import type { PricingWorkbenchState } from '../../../../shared/quotation/pricing-state.ts';
import {
  type QuotationDraftInput,
  quotationTermsSchema,
} from '../../../../shared/quotation/quotation-draft.ts';
import { emptyOcean } from '../landed/pricing-state.ts';

/** A document priced again, with what was changed in its editor since: figures that rested on the old way are gone. */
export function applyRequoteEdits(input: QuotationDraftInput, edits?: DocumentPayload): QuotationDraftInput {
  if (!edits) return input;
  const { currency, language, loadingPort, showQuantityPrices } = edits;
  const term = edits.lines[0]?.incoterm;
  const isOtherTerm = term !== undefined && term !== input.lines[0]?.pricing.incoterm;
  const deliveryPlace = isOtherTerm ? deliveryForTerm(term) : input.deliveryPlace;
  const destination = destinationOf(input, edits, deliveryPlace);
  const isOtherRoute = !isSame(input.destination, destination) || isOtherPort(input, edits);
  const rebateSource = input.documentTerms?.rebateSourceDocumentId;

  function priced(line: QuotationDraftInput['lines'][number]): QuotationDraftInput['lines'][number] {
    const edited = edits?.lines.find(({ productId }) => productId === line.productId);
    if (!edited) return line;
    const { costItems, freight, ...pricing } = line.pricing;
    const { totalCbm, totalKg, ...way } = freight;
    const state = {
      ...pricing,
      freight: way,
      incoterm: edited.incoterm,
      quotedPrice: String(edited.unitPrice),
    };
    return { ...line, qty: edited.quantity, pricing: isOtherRoute ? rerouted(state) : state };
  }

  function rerouted(state: PricingWorkbenchState): PricingWorkbenchState {
    const { inlandPerOrder, freightPerUnit, ...overrides } = state.overrides;
    const { manualAmount, deliveryDestination, ...ocean } = state.ocean ?? emptyOcean;
    return {
      ...state,
      freight: { ...state.freight, destination },
      overrides,
      ocean: {
        ...ocean,
        originPort: loadingPort || ocean.originPort,
        destinationPort: deliveryPlace === 'destinationPort' ? destination : '',
        useManual: false,
      },
      destinationPerOrder: '',
      lastMilePerOrder: '',
    };
  }

  const terms = Object.entries(edits).filter(([field]) => field in quotationTermsSchema.shape);
  return {
    ...input,
    currency,
    language,
    destination,
    deliveryPlace,
    showQuantityPrices,
    documentTerms: {
      ...Object.fromEntries(terms),
      ...(input.conversationId && { buyerSourceConversationId: input.conversationId }),
      ...(rebateSource && { rebateSourceDocumentId: rebateSource }),
    },
    lines: input.lines.map(priced),
  };
}

const isSame = (place: string, other: string) => portKey(place) === portKey(other);
const isOtherPort = ({ documentTerms }: QuotationDraftInput, { loadingPort }: DocumentPayload) =>
  !isSame(documentTerms?.loadingPort ?? '', loadingPort);

/** What is delivered on board goes to the port of loading, whatever the document says of the way from there. */
function destinationOf(
  input: QuotationDraftInput,
  edits: DocumentPayload,
  deliveryPlace: DeliveryPlace,
): string {
  const { loadingPort, destination } = edits;
  const wasAtPort = input.deliveryPlace === 'originPort';
  if (deliveryPlace === 'originPort') {
    return wasAtPort && !isOtherPort(input, edits) ? input.destination : loadingPort || destination;
  }
  // Nobody has said yet where it is handed over instead.
  return deliveryPlace !== input.deliveryPlace && isSame(input.destination, destination) ? '' : destination;
}
