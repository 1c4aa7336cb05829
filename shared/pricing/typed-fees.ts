import type { Currency } from '../currencies.ts';
import { DomainError } from '../domain-error.ts';
import type { Fee } from './incoterm-fees.ts';
import type { LandedQuoteRequest } from './quote-request.ts';

/**
 * Where a request holds what the user typed for a fee, which goes before templates and product. Lines share what is paid
 * for a shipment; a rate is a part of the value.
 */
export const typedFees = {
  inlandFreight: { field: 'inlandPerOrder', per: 'shipment' },
  exportCustoms: { field: 'customsPerOrder', per: 'shipment' },
  portCharges: { field: 'portChargesPerOrder', per: 'shipment' },
  freightCost: { field: 'freightPerUnit', per: 'unit' },
  insurance: { field: 'insuranceRatePercent', per: 'value' },
  destinationCharges: { field: 'destinationPerOrder', per: 'shipment' },
  lastMile: { field: 'lastMilePerOrder', per: 'shipment' },
  duty: { field: 'dutyRatePercent', per: 'value' },
} as const satisfies Partial<Record<Fee, { field: keyof LandedQuoteRequest; per: string }>>;

type TypedFee = keyof typeof typedFees;
type TypedFeeField = (typeof typedFees)[TypedFee]['field'];

const entries = Object.entries(typedFees) as [TypedFee, (typeof typedFees)[TypedFee]][];
export const typedFeeFields = entries.map(([, { field }]) => field);
export const shipmentFeeFields = entries.flatMap(([, { field, per }]) => (per === 'shipment' ? field : []));

export function typedFee(request: Pick<LandedQuoteRequest, TypedFeeField>, fee: Fee): number | undefined {
  return fee in typedFees ? request[typedFees[fee as TypedFee].field] : undefined;
}

/** Without the amounts of fees that are not charged. Rates stay: they cost nothing by themselves. */
export function withoutTypedFees(
  request: LandedQuoteRequest,
  isCharged: (fee: Fee) => boolean,
): LandedQuoteRequest {
  const left = { ...request };
  for (const [fee, { field, per }] of entries) {
    if (per !== 'value' && !isCharged(fee)) delete left[field];
  }
  return left;
}

/**
 * Typed amounts are bare numbers: in another currency than they were typed in they would be other costs. The refusal names
 * the new one, for the page that still shows the old.
 */
export function refuseOtherCurrency(request: LandedQuoteRequest, costCurrency: Currency): void {
  if (request.costCurrency === undefined || request.costCurrency === costCurrency) return;
  const message = `产品的成本币种是 ${costCurrency}，原来填写的费用不是按它填写的，请重新填写`;
  throw new DomainError('QUOTE_INVALID', 422, message, { costCurrency });
}

/** A supplier gave it for one order, with the lead time that it was given for. */
export function withoutSupplierPrice(request: LandedQuoteRequest): LandedQuoteRequest {
  const { concession } = request;
  if (concession?.exwUnitPrice === undefined) return request;
  const { exwUnitPrice: _, leadTime: __, ...kept } = concession;
  return { ...request, concession: kept };
}

/** What a forwarder asked for one load says nothing of a larger one. What is free stays free. */
export function withoutTypedFreight(request: LandedQuoteRequest): LandedQuoteRequest {
  const left = { ...request };
  if (left.inlandPerOrder) delete left.inlandPerOrder;
  if (left.ocean?.manualAmount) {
    const { manualAmount: _, useManual: __, ...lane } = left.ocean;
    left.ocean = lane;
  }
  return left;
}
