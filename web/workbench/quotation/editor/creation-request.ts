import type { DocumentParty } from '../../../../shared/documents/document-payload.ts';
import { type DocumentIssue, documentMissingInfo } from '../../../../shared/documents/missing-information.ts';
import { deliveryOf, termForDelivery } from '../../../../shared/pricing/delivery-places.ts';
import { type Fee, termFees } from '../../../../shared/pricing/incoterm-fees.ts';
import { loadingPortOf } from '../../../../shared/pricing/named-places.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import type { QuotationRequest } from '../../../../shared/quotation/quotation-request.ts';
import type { ConfirmedPrice } from '../landed/use-line-pricing.ts';
import type { Deal, Known, Work } from './working-state.ts';

/** By product: only what its owner has answered for. */
export type ConfirmedPrices = ReadonlyMap<string, ConfirmedPrice>;

type Counted = (calculation: LandedQuoteRequest, isOneCurrency: boolean) => unknown;
/** Products may cost in different currencies: then only whether it was typed can be compared. */
const cost =
  (field: Extract<keyof LandedQuoteRequest, `${string}PerOrder`>): Counted =>
  ({ [field]: amount }, isOneCurrency) =>
    isOneCurrency ? amount : amount === undefined;

/** By name; what each line of a shipment counts for all of it, and the fee that it is for. */
const shipmentValues: [name: string, fee: Fee, counted: Counted][] = [
  ['本票体积', 'inlandFreight', ({ freight }) => freight?.totalCbm],
  ['本票毛重', 'inlandFreight', ({ freight }) => freight?.totalKg],
  [
    '海运费',
    'freightCost',
    ({ ocean }) =>
      ocean &&
      (ocean.manualAmount === undefined
        ? [ocean.containerType, ocean.containerCount]
        : [ocean.manualAmount, ocean.currency]),
  ],
  ['内陆运费', 'inlandFreight', cost('inlandPerOrder')],
  ['报关费', 'exportCustoms', cost('customsPerOrder')],
  ['港杂费', 'portCharges', cost('portChargesPerOrder')],
  ['目的港费用', 'destinationCharges', cost('destinationPerOrder')],
  ['末端派送费用', 'lastMile', cost('lastMilePerOrder')],
];

/** Each line bears its share of them: where the lines count different ones, the shares are not what is paid. */
export function unequalShares(lines: Work['lines'], prices: ConfirmedPrices): string[] {
  // A product that was taken out again leaves its price behind.
  const calculations = lines.flatMap(({ productId }) => prices.get(productId)?.calculation ?? []);
  const isOneCurrency = new Set(calculations.map(({ costCurrency }) => costCurrency)).size === 1;
  return shipmentValues.flatMap(([name, fee, counted]) => {
    const values = calculations
      .filter((one) => isCharged(fee, one))
      .map((one) => JSON.stringify(counted(one, isOneCurrency)));
    return new Set(values).size > 1 ? name : [];
  });
}

/** What was typed for another way stays in the request, and costs nothing. */
function isCharged(fee: Fee, calculation: LandedQuoteRequest): boolean {
  const { deliveryPlace, incoterm } = deliveryOf(calculation);
  return deliveryPlace === 'domestic' ? fee === 'inlandFreight' : termFees[incoterm].includes(fee);
}

/** What the customer will find missing in the quotation. */
export function missingInformation(
  work: Work,
  deal: Deal,
  { defaults, company, buyer }: Known & { buyer: DocumentParty | undefined },
  prices: ConfirmedPrices,
): DocumentIssue[] {
  const { terms } = work;
  const calculations = work.lines.flatMap(({ productId }) => prices.get(productId)?.calculation ?? []);
  const { name = '', address = '', contact = '' } = defaults?.seller ?? {};
  return documentMissingInfo({
    type: 'QUOTATION',
    seller: terms.seller ?? { name: name || company, address, contact },
    // One who is still being read is not missing: the question would vanish with the answer, and nothing go on.
    buyer,
    leadTime: terms.leadTime ?? defaults?.leadTime ?? '',
    shipment: terms.shipment ?? defaults?.shipment ?? '',
    payment: deal.payment,
    loadingPort: loadingPortOf(calculations, deal, defaults?.loadingPort),
    destination: deal.destination,
    bankName: '',
    bankAccount: '',
    settlementInstructions: '',
    lines: work.lines.map(({ productId, pricing }) => ({
      incoterm:
        prices.get(productId)?.calculation.incoterm ??
        termForDelivery(deal.deliveryPlace, pricing?.incoterm ?? defaults?.incoterm ?? 'FOB'),
    })),
  });
}

/** Nothing while something that every quotation needs is missing. */
export function creationRequest(
  work: Work,
  deal: Deal,
  prices: ConfirmedPrices,
): QuotationRequest | undefined {
  const { conversationId, showQuantityPrices } = work;
  // That of an earlier quotation may not be the one that these prices are for.
  const { loadingPort: _, ...terms } = work.terms;
  const destination = deal.destination.trim();
  const lines = deal.lines.flatMap(({ productId, product, qty }) => {
    const price = prices.get(productId);
    if (!product || !price || !qty) return [];
    const { calculation, confirmation } = price;
    return [{ productId, qty, calculation, confirmation }];
  });
  const isWhole = lines.length > 0 && lines.length === work.lines.length;
  if (!conversationId || !destination || !isWhole) return undefined;
  return {
    conversationId,
    lines,
    currency: deal.currency,
    language: deal.language,
    destination,
    showQuantityPrices,
    documentTerms: {
      ...terms,
      ...(terms.buyer && { buyerSourceConversationId: terms.buyerSourceConversationId ?? conversationId }),
    },
  };
}
