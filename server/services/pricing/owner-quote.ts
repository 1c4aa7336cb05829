import { deliveryOf } from '../../../shared/pricing/delivery-places.ts';
import { quoteFreightStatement } from '../../../shared/pricing/freight-validity.ts';
import { type Fee, termFees } from '../../../shared/pricing/incoterm-fees.ts';
import type { CostItem } from '../../../shared/pricing/landed-cost.ts';
import { calculateLandedQuote } from '../../../shared/pricing/landed-quote.ts';
import type { OwnerQuote, QuoteFreight } from '../../../shared/pricing/owner-quote.ts';
import { PricingRefusal } from '../../../shared/pricing/pricing-refusal.ts';
import type { PricedProduct } from '../../../shared/pricing/quote-basis.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import type { ShipmentFeeKey, ShipmentFeeTemplate } from '../../../shared/pricing/shipment-fees.ts';
import {
  refuseOtherCurrency,
  shipmentFeeFields,
  typedFee,
  typedFees,
} from '../../../shared/pricing/typed-fees.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import {
  expiryOf,
  freightInputOf,
  type InlandLeg,
  inlandLeg,
  type OceanLeg,
  oceanLeg,
} from './quote-freight-legs.ts';
import type { ConversionResolver, QuoteLookups } from './quote-lookups.ts';
import { type ShipmentShares, shipmentShares, withShipmentFees } from './quote-shipment-shares.ts';

/** Which fee of the template an item of the costs may come from. */
const itemFees: Record<string, ShipmentFeeKey> = {
  inland: 'inlandFreight',
  customs: 'exportCustoms',
  port: 'portCharges',
  freight: 'freightCost',
  loadingCost: 'loadingCost',
  destinationCharges: 'destinationCharges',
  lastMile: 'lastMile',
};

/** Always paid, so that an unknown amount is no 0. */
const requiredCosts = [
  { key: 'customs', fee: 'exportCustoms', label: '出口报关费' },
  { key: 'port', fee: 'portCharges', label: '起运港杂费' },
] as const;

/**
 * The only way to price a product: one line for one owner, with its share of what the whole shipment costs. `rate` turns
 * the product's costs into the currency of the quotation.
 */
export async function calculateOwnerQuote(given: {
  lookups: QuoteLookups;
  product: PricedProduct;
  request: LandedQuoteRequest;
  rate: number;
  business: BusinessPricing;
  /** Where further conversions come from: a receipt records or repeats them. */
  conversions?: ConversionResolver;
  /** The product as an earlier quotation kept it: its tiers are costs already. */
  isSnapshot?: boolean;
}): Promise<OwnerQuote> {
  const { lookups, request, rate, business, conversions = lookups, isSnapshot = false } = given;
  const product = isSnapshot ? given.product : await lookups.costProduct(given.product);
  refuseOtherCurrency(request, product.costCurrency);
  const { deliveryPlace, incoterm } = deliveryOf(request);
  const fees: Fee[] = deliveryPlace === 'domestic' ? ['inlandFreight'] : termFees[incoterm];
  const template = await lookups.feeTemplate();
  const shares = await shipmentShares({ product, request, template, fees, conversions });
  if (incoterm === 'DDP') refuseUnknownDuty(product, request, template);

  const input = freightInputOf(product, request, business);
  const { costCurrency } = product;
  const needs = { lookups, conversions, request, shares, input, costCurrency };
  const inland = await inlandLeg(needs, deliveryPlace !== 'factory');
  const ocean = await oceanLeg(needs, fees.includes('freightCost'));

  const resolvedProduct = withShipmentFees(product, shares);
  const resolvedCalculation: LandedQuoteRequest = {
    ...withLineAmounts(request, template, shares),
    freight: input,
    incoterm,
    inlandPerOrder: inland.amount ?? 0,
    freightPerUnit: ocean.amount ?? 0,
  };
  const quote = calculateLandedQuote(resolvedProduct, resolvedCalculation, rate, business);
  const missingCosts = requiredCosts
    .filter(({ fee }) => fees.includes(fee) && typedFee(resolvedCalculation, fee) === undefined)
    .map(({ key, label }) => ({ key, label }));
  const costItems = quote.costItems.flatMap((item) => {
    if (missingCosts.some(({ key }) => key === item.key)) return unknownCost(item);
    return withOrigin(item, { request, shares, inland, ocean }) ?? [];
  });
  const warnings = missingCosts.map(
    ({ label }) => `${label}待询价；当前为内部估算，生成客户单据前请填写实际费用，明确免费可填 0`,
  );
  if (inland.coverage.required && !inland.coverage.included) {
    warnings.push('内陆运费未配置或未获取，当前报价不含内陆运费');
  }
  return {
    ...quote,
    costItems,
    warnings: [...quote.warnings, ...warnings],
    missingCosts,
    ...(ocean.quote && { ocean: ocean.quote }),
    freight: freightOf(inland, ocean, costItems),
    resolvedCalculation,
    resolvedProduct,
  };
}

function refuseUnknownDuty(
  product: PricedProduct,
  request: LandedQuoteRequest,
  { fees }: ShipmentFeeTemplate,
): void {
  const knowsCharges = request.destinationPerOrder !== undefined || fees.destinationCharges.amount !== null;
  const knowsDuty = request.dutyRatePercent !== undefined || product.importDutyRate > 0;
  if (!knowsCharges || !knowsDuty) throw new PricingRefusal('请先填写目的港费用与关税');
}

/** What was typed for the shipment, as far as this line bears it; unknown customs and port charges stay out. */
function withLineAmounts(
  request: LandedQuoteRequest,
  template: ShipmentFeeTemplate,
  { share, amounts }: ShipmentShares,
): LandedQuoteRequest {
  const resolved = { ...request };
  for (const field of shipmentFeeFields) {
    const typed = request[field];
    if (typed !== undefined) resolved[field] = typed * share;
  }
  for (const { fee } of requiredCosts) {
    if (template.fees[fee].amount !== null) resolved[typedFees[fee].field] ??= amounts[fee] ?? 0;
  }
  return resolved;
}

function unknownCost(item: CostItem): CostItem {
  return { ...item, missing: true, source: 'estimate', note: '待询价，尚未计入估算；不是已确认的 0' };
}

/** Tells where an amount comes from. Freight that nobody knows is no item: it would read as free. */
function withOrigin(
  item: CostItem,
  from: { request: LandedQuoteRequest; shares: ShipmentShares; inland: InlandLeg; ocean: OceanLeg },
): CostItem | null {
  const { request, shares, inland, ocean } = from;
  const fee = itemFees[item.key];
  const templateNote = fee && shares.notes[fee];
  const known: CostItem = templateNote ? { ...item, source: 'template', note: templateNote } : item;
  switch (item.key) {
    case 'inland': {
      if (!inland.coverage.included) return null;
      if (templateNote) return known;
      const source = inland.coverage.source === 'input' ? 'input' : 'estimate';
      return { ...item, source, note: inland.estimate.basis, ...expiryOf(inland.coverage) };
    }
    case 'freight': {
      if (!ocean.coverage.included) return null;
      if (!ocean.quote) return known;
      const { lane, message: note } = ocean.quote;
      const origin = lane
        ? ({ source: 'template', provenance: 'lane' } as const)
        : ({ source: 'input', provenance: 'input' } as const);
      return { ...item, ...origin, note, estimate: false, ...expiryOf(ocean.coverage) };
    }
    case 'destinationCharges':
    case 'lastMile':
      return typedFee(request, item.key) === undefined
        ? { ...known, provenance: 'template' }
        : { ...item, source: 'input', provenance: 'input', note: '本票手填费用' };
    default:
      return known;
  }
}

function freightOf(inland: InlandLeg, ocean: OceanLeg, costItems: CostItem[]): QuoteFreight {
  const coverage = { inland: inland.coverage, ocean: ocean.coverage };
  const { estimate } = inland;
  const lacksOcean = ocean.coverage.required && !ocean.coverage.included;
  return {
    ...estimate,
    ...(lacksOcean && {
      ...({ status: 'missing', source: 'missing', cost: null, range: null } as const),
      missing: [...estimate.missing, '国际运费（须填写航线或本票货代价）'],
    }),
    ...expiryOf(inland.coverage),
    included: ocean.coverage.required ? ocean.coverage.included : inland.coverage.included,
    coverage,
    statement: quoteFreightStatement(coverage, costItems),
  };
}
