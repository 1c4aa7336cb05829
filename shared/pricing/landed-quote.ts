import { roundFixed } from '../rounding.ts';
import { type BusinessPricing, businessPricingSchema } from '../settings/workbench-settings.ts';
import { type DeliveryPlace, deliveryOf } from './delivery-places.ts';
import { type Fee, riskNotes, termFees } from './incoterm-fees.ts';
import { type CostItem, landedCostPerUnit } from './landed-cost.ts';
import { cifInsurance } from './ocean-input.ts';
import { PricingRefusal } from './pricing-refusal.ts';
import { feePerUnit, isPayable, type PricedProduct, tierAt, totalIn } from './quote-basis.ts';
import { type LandedQuoteInput, type LandedQuoteRequest, landedQuoteRequestSchema } from './quote-request.ts';
import { type SafeQuote, toSafeQuote } from './safe-quote.ts';
import { type PriceTier, priceFromMargin, tierPrices } from './tier-prices.ts';
import { typedFee } from './typed-fees.ts';

/** The first seven fields are for the customer, all others for the owner alone. */
export interface LandedQuote extends SafeQuote {
  costPerUnit: number;
  costItems: CostItem[];
  rebateAmount: number;
  tiers: Record<PriceTier['key'], PriceTier>;
  /** At the user's own margin. */
  customTier: PriceTier | null;
  deliveryPlace: DeliveryPlace;
  /** Where the goods leave from. */
  origin: string;
  taxMode: BusinessPricing['taxMode'];
  /** Commission and reserved rebate. */
  commissionRate: number;
  warnings: string[];
}

/** The links of the chain that a term may leave out. All others are always there. */
const linkFees: Record<string, Fee> = {
  inland: 'inlandFreight',
  customs: 'exportCustoms',
  port: 'portCharges',
  freight: 'freightCost',
  insurance: 'insurance',
};

/** The product's own cost doesn't count at this quantity, whatever it is raised to. */
const ofCostTier = { provenance: 'tier', note: '此数量按成本阶梯核算，不用产品的含税成本' } as const;

const domesticFees: Fee[] = ['packagingCost', 'inlandFreight', 'insurance'];
const fobItems = ['exw', 'rebate', 'packaging', 'inland', 'customs', 'port', 'loadingCost'];
/** Not part of the value that customs look at. */
const dutyFree = ['capital', 'destinationCharges', 'lastMile', 'unloadingCost'];

/**
 * Prices one product for one request. `rate` is the price of one unit of the product's currency in that of the
 * quotation.
 */
export function calculateLandedQuote(
  product: PricedProduct,
  input: LandedQuoteInput,
  rate = 1,
  business: BusinessPricing = businessPricingSchema.parse({}),
): LandedQuote {
  const request = landedQuoteRequestSchema.parse(input);
  const { qty, currency, customMargin, concession } = request;
  const { deliveryPlace, incoterm } = deliveryOf(request);
  if (!(Number.isFinite(rate) && rate > 0)) throw new PricingRefusal('汇率不可用，请手动设置后重试');
  const tier = concession?.exwUnitPrice === undefined ? tierAt(product, qty) : undefined;
  const exwPrice = concession?.exwUnitPrice ?? tier?.basePrice ?? product.exwPrice;
  if (exwPrice === null) throw new PricingRefusal('请填写含税成本，或补全当前数量对应的阶梯价');
  if (customMargin !== undefined && !business.marginTiers.allowCustom) {
    throw new PricingRefusal('业务资料中已关闭自定义毛利');
  }

  const fees = deliveryPlace === 'domestic' ? domesticFees : termFees[incoterm];
  const costs = costOf({ product, request, business, exwPrice, fees, deliveryPlace });
  const costPerUnit = roundFixed(costs.perUnit * rate, 4);

  const ladder = tierPrices(costPerUnit, business.marginTiers);
  const reservedRebate = concession?.rebatePercent ?? 0;
  const commissionRate = product.commissionRate + reservedRebate;
  const priced = (tier: PriceTier): PriceTier => {
    const unitPrice = priceFromMargin(costPerUnit, tier.marginPercent + commissionRate);
    const profitPerUnit = roundFixed(unitPrice * (1 - commissionRate / 100) - costPerUnit, 4);
    return { ...tier, unitPrice, profitPerUnit };
  };
  const { floor, target, list } = ladder.tiers;
  const tiers = { floor: priced(floor), target: priced(target), list: priced(list) };
  const { unitPrice } = tiers.target;
  const totalPrice = totalIn(currency, unitPrice * qty);
  if (!isPayable(totalPrice)) throw new PricingRefusal('报价金额过大，请检查输入');

  const warnings = [...ladder.warnings];
  if (product.commissionRate) {
    warnings.push(`佣金 ${product.commissionRate}% 已纳入报价；毛利为扣佣后口径`);
  }
  if (reservedRebate) warnings.push(`本票已预留累计返点 ${reservedRebate}%；毛利及底线检查均已扣除返点`);
  return {
    incoterm,
    currency,
    unitPrice,
    totalPrice,
    breakdown: [{ label: '商品报价', quantity: qty, unitPrice, totalPrice }],
    riskNote: riskNotes[incoterm],
    nextTier: null,
    costPerUnit,
    costItems: costs.items.map((item) => ({
      ...item,
      ...(tier && item.key === 'exw' && ofCostTier),
      perUnit: roundFixed(item.perUnit * rate, 4),
    })),
    rebateAmount: roundFixed(costs.rebatePerUnit * rate, 4),
    tiers,
    customTier:
      customMargin === undefined ? null : priced({ ...target, label: '自定义', marginPercent: customMargin }),
    deliveryPlace,
    origin: product.default_origin || (business.origins.find(({ isDefault }) => isDefault)?.address ?? ''),
    taxMode: business.taxMode,
    commissionRate,
    warnings,
  };
}

interface CostBasis {
  product: PricedProduct;
  request: LandedQuoteRequest;
  business: BusinessPricing;
  exwPrice: number;
  fees: Fee[];
  deliveryPlace: DeliveryPlace;
}

/** In the product's currency. */
function costOf(basis: CostBasis): { items: CostItem[]; perUnit: number; rebatePerUnit: number } {
  const { product, request, fees, deliveryPlace } = basis;
  const chainInput = costChainInput(basis);
  const chain = landedCostPerUnit(chainInput);
  const links = chain.items
    .filter(({ key }) => !linkFees[key] || fees.includes(linkFees[key]))
    .map((item) => withSource(item, request));
  const charges = termCharges(basis);
  const isInsuredAtSea = deliveryPlace !== 'domestic' && fees.includes('insurance');
  const items = [...links, ...charges];
  if (isInsuredAtSea) insureAtSea(items, basis);

  const typedDuty = request.dutyRatePercent;
  const dutyRate = typedDuty ?? product.importDutyRate;
  if (fees.includes('duty') && (dutyRate > 0 || typedDuty !== undefined)) {
    const value = sumOf(items.filter(({ key }) => !dutyFree.includes(key)));
    charges.push({
      key: 'duty',
      label: '进口关税估算',
      perUnit: (value * dutyRate) / 100,
      source: 'estimate',
      provenance: 'estimate',
      note: `按 CIF 成本 × ${dutyRate}% 估算；实际计税需核实`,
    });
  }
  if (deliveryPlace !== 'domestic' && product.bankFee !== 0) {
    const perUnit = feePerUnit(product, 'bankFee', request.qty);
    charges.push({ key: 'bankFee', label: '银行费分摊', perUnit, source: 'input' });
  }
  const rebatePerUnit = chain.rebate.perUnit;
  if (!isInsuredAtSea) {
    return { items: [...links, ...charges], perUnit: chain.costPerUnit + sumOf(charges), rebatePerUnit };
  }

  const all = [...links, ...charges];
  if (request.capitalDays > 0) financeAll(all, chainInput, charges);
  return { items: all, perUnit: sumOf(all), rebatePerUnit };
}

function costChainInput({ product, request, business, exwPrice, fees, deliveryPlace }: CostBasis) {
  const { qty, concession, capitalDays, capitalRatePercent } = request;
  const ifCharged = (fee: Fee, amount: number) => (fees.includes(fee) ? amount : 0);
  const forOrder = (fee: 'inlandFreight' | 'exportCustoms' | 'portCharges') =>
    ifCharged(fee, typedFee(request, fee) ?? feePerUnit(product, fee, qty) * qty);
  return {
    qty,
    exwInvoicedUnitPrice: exwPrice,
    rebateRate: product.rebate_rate,
    taxMode: business.taxMode,
    packagingPerUnit: concession?.packagingPerUnit ?? feePerUnit(product, 'packagingCost', qty),
    inlandPerOrder: forOrder('inlandFreight'),
    customsPerOrder: forOrder('exportCustoms'),
    portChargesPerOrder: forOrder('portCharges'),
    freightPerUnit: ifCharged(
      'freightCost',
      request.freightPerUnit ?? feePerUnit(product, 'freightCost', qty),
    ),
    insuranceRatePercent:
      deliveryPlace === 'domestic' ? (request.insuranceRatePercent ?? product.insuranceRate) : 0,
    capitalDays,
    capitalRatePercent,
  };
}

function withSource(item: CostItem, request: LandedQuoteRequest): CostItem {
  const fee = linkFees[item.key];
  const note =
    item.note ?? (item.source === 'estimate' ? '按配置费率估算，实际费用需在出单前复核' : undefined);
  return {
    ...item,
    ...(fee && typedFee(request, fee) !== undefined && { source: 'input' }),
    ...(note !== undefined && { note }),
  };
}

/** What a term adds that lies outside the chain. A charge of 0 shows only where somebody typed it. */
function termCharges({ product, request, fees }: CostBasis): CostItem[] {
  const { qty } = request;
  const charges = [
    ['loadingCost', '装船'],
    ['destinationCharges', '目的地费用'],
    ['lastMile', '末端配送'],
    ['unloadingCost', '目的地卸货'],
  ] as const;
  return charges
    .filter(([key]) => fees.includes(key) && (typedFee(request, key) !== undefined || product[key] !== 0))
    .map(([key, label]) => {
      const typed = typedFee(request, key);
      const perUnit = typed === undefined ? feePerUnit(product, key, qty) : typed / qty;
      return { key, label, perUnit, source: 'input' };
    });
}

function insureAtSea(items: CostItem[], { product, request }: CostBasis): void {
  const insurance = items.find(({ key }) => key === 'insurance');
  if (!insurance) return;
  const fobCost = sumOf(items.filter(({ key }) => fobItems.includes(key)));
  const freight = sumOf(items.filter(({ key }) => key === 'freight'));
  const typed = request.insuranceRatePercent;
  insurance.perUnit = cifInsurance(fobCost, freight, typed ?? product.insuranceRate);
  insurance.note = '按（FOB 成本 + 海运费）× 110% × 保险费率';
  insurance.provenance = typed === undefined ? 'template' : 'input';
}

/** The money for insurance and charges is tied up as well, so the chain runs again with them in it. */
function financeAll(
  items: CostItem[],
  chainInput: ReturnType<typeof costChainInput>,
  charges: CostItem[],
): void {
  const insurance = items.filter(({ key }) => key === 'insurance');
  const packagingPerUnit = chainInput.packagingPerUnit + sumOf([...insurance, ...charges]);
  const financed = landedCostPerUnit({ ...chainInput, packagingPerUnit });
  const capital = financed.items.find(({ key }) => key === 'capital');
  if (!capital) return;
  const shown = items.find(({ key }) => key === 'capital');
  if (shown) shown.perUnit = capital.perUnit;
  else items.push(capital);
}

function sumOf(items: CostItem[]): number {
  return items.reduce((sum, { perUnit }) => sum + perUnit, 0);
}

/** What the customer may see of a quote, at the price that the owner chose. */
export function quoteAtPrice(quote: SafeQuote, unitPrice: number, qty: number): SafeQuote {
  const totalPrice = totalIn(quote.currency, unitPrice * qty);
  const breakdown = [{ label: '商品报价', quantity: qty, unitPrice, totalPrice }];
  return toSafeQuote({ ...quote, unitPrice, totalPrice, breakdown });
}
