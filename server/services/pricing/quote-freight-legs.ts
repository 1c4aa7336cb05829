import type { Currency } from '../../../shared/currencies.ts';
import { deliveryOf } from '../../../shared/pricing/delivery-places.ts';
import {
  type FreightInput,
  freightInputSchema,
  MOST_FREIGHT,
} from '../../../shared/pricing/freight-input.ts';
import type { FreightEstimate } from '../../../shared/pricing/freight-settings.ts';
import { freightRateValidity } from '../../../shared/pricing/freight-validity.ts';
import type { ExpiredRate, LegCoverage, OceanQuote } from '../../../shared/pricing/owner-quote.ts';
import { packingForQuantity } from '../../../shared/pricing/packing.ts';
import type { PricedProduct } from '../../../shared/pricing/quote-basis.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { isSeaLeg } from '../../../shared/quotation/typed-values.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import { resolveOcean } from './ocean-quote.ts';
import { type ConversionResolver, converted, type QuoteLookups } from './quote-lookups.ts';
import type { ShipmentShares } from './quote-shipment-shares.ts';

/** One leg of the way. Amounts are in the currency of the product's costs; null: nobody knows it. */
interface Leg {
  amount: number | null;
  coverage: LegCoverage;
}

export interface InlandLeg extends Leg {
  estimate: FreightEstimate;
}

export interface OceanLeg extends Leg {
  quote?: OceanQuote;
}

interface LegNeeds {
  lookups: QuoteLookups;
  conversions: ConversionResolver;
  request: LandedQuoteRequest;
  shares: ShipmentShares;
  input: FreightInput;
  costCurrency: Currency;
}

const atFactory: FreightEstimate = {
  status: 'missing',
  cost: null,
  baseCost: null,
  range: null,
  bias: null,
  source: 'missing',
  basis: '工厂交货不含运输',
  route: { source: 'missing', distanceKm: null },
  warnings: [],
  missing: [],
};

/** What travels, and from where. */
export function freightInputOf(
  product: PricedProduct,
  request: LandedQuoteRequest,
  { origins }: BusinessPricing,
): FreightInput {
  const { qty, shipmentQty = qty, freight = freightInputSchema.parse({}) } = request;
  // The cartons of one line can't stand for a shipment with other products.
  const packing = shipmentQty === qty ? packingForQuantity(product, qty) : undefined;
  const { totalCbm = packing?.totalCbm, totalKg = packing?.totalKg } = freight;
  const defaultOrigin = origins.find(({ isDefault }) => isDefault)?.address ?? '';
  return {
    ...freight,
    origin: freight.origin || product.default_origin || defaultOrigin,
    ...(totalCbm !== undefined && { totalCbm: Math.min(totalCbm, MOST_FREIGHT) }),
    ...(totalKg !== undefined && { totalKg: Math.min(totalKg, MOST_FREIGHT) }),
  };
}

/** Goods for the sea go by road to the port of loading, wherever they are sold to. */
async function roadEstimate({ lookups, request, input }: LegNeeds): Promise<FreightEstimate> {
  const { ocean } = request;
  if (!ocean || !isSeaLeg(deliveryOf(request).deliveryPlace)) return lookups.inlandEstimate(input);
  const toPort = await lookups.inlandEstimate({ ...input, destination: ocean.originPort });
  if (toPort.route.distanceKm !== null) return toPort;
  // Its length may have been remembered under the name of the place that they are sold to, as it used to be.
  const former = await lookups.inlandEstimate(input);
  return former.route.remembered ? former : toPort;
}

/** The amount is that of the whole line. */
export async function inlandLeg(needs: LegNeeds, isNeeded: boolean): Promise<InlandLeg> {
  if (!isNeeded) return { amount: null, coverage: notRequired, estimate: atFactory };
  const { lookups, conversions, request, shares, costCurrency } = needs;
  const estimate = await roadEstimate(needs);
  const known = (basis: string): FreightEstimate => ({
    ...estimate,
    status: 'ready',
    source: 'manual',
    cost: null,
    baseCost: null,
    range: null,
    basis,
    missing: [],
  });
  const { inlandPerOrder } = request;
  if (inlandPerOrder !== undefined) {
    return {
      amount: inlandPerOrder * shares.share,
      coverage: covered('input', 'current'),
      estimate: known('本票手填内陆运费（成本币种），按本票数量分摊'),
    };
  }
  const { inlandFreight } = shares.amounts;
  if (inlandFreight !== undefined) {
    const coverage = covered('template', 'unknown');
    return { amount: inlandFreight, coverage, estimate: known(shares.notes.inlandFreight ?? '') };
  }
  if (estimate.status !== 'ready' || estimate.cost === null) {
    return { amount: null, coverage: notCovered, estimate };
  }
  const cost = await converted(estimate.cost, 'CNY', costCurrency, conversions);
  return { amount: cost * shares.share, coverage: estimateCoverage(lookups), estimate };
}

function estimateCoverage({ freightConfirmedOn, today }: QuoteLookups): LegCoverage {
  const { ageDays, expired, expiredOn } = freightRateValidity(freightConfirmedOn, today);
  if (ageDays === null || !freightConfirmedOn) return covered('estimate', 'unknown');
  if (!expired || !expiredOn) return covered('estimate', 'current');
  return {
    ...covered('estimate', 'expired'),
    estimate: true,
    rateUpdatedAt: freightConfirmedOn,
    expiredOn,
  };
}

/** The amount is that of one unit. */
export async function oceanLeg(needs: LegNeeds, isNeeded: boolean): Promise<OceanLeg> {
  if (!isNeeded) return { amount: null, coverage: notRequired };
  const { lookups, conversions, request, shares, input, costCurrency } = needs;
  if (request.ocean) {
    const quote = await resolveOcean(lookups, request.ocean, input, costCurrency, conversions);
    if (quote.costAmount === null) return { amount: null, coverage: notCovered, quote };
    return { amount: quote.costAmount / shares.shipmentQty, coverage: laneCoverage(quote), quote };
  }
  const { freightPerUnit } = request;
  if (freightPerUnit !== undefined) return { amount: freightPerUnit, coverage: covered('input', 'current') };
  const { freightCost } = shares.amounts;
  if (freightCost === undefined) return { amount: null, coverage: notCovered };
  return { amount: freightCost / request.qty, coverage: covered('template', 'unknown') };
}

function laneCoverage({ lane, expired }: OceanQuote): LegCoverage {
  if (!lane) return covered('input', 'current');
  if (!expired) return covered('lane', 'current');
  return {
    ...covered('lane', 'expired'),
    estimate: true,
    rateUpdatedAt: lane.updatedAt.slice(0, 10),
    expiredOn: lane.validUntil,
  };
}

const notRequired: LegCoverage = {
  required: false,
  included: false,
  source: 'missing',
  validity: 'not-required',
};
const notCovered: LegCoverage = {
  required: true,
  included: false,
  source: 'missing',
  validity: 'missing',
};

function covered(source: LegCoverage['source'], validity: LegCoverage['validity']): LegCoverage {
  return { required: true, included: true, source, validity };
}

/** What is said wherever a price rests on a rate that has expired. */
export function expiryOf({ estimate, rateUpdatedAt, expiredOn }: LegCoverage): ExpiredRate | undefined {
  return estimate && rateUpdatedAt && expiredOn ? { estimate, rateUpdatedAt, expiredOn } : undefined;
}
