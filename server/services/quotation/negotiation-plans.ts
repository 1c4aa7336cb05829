import { type FreightInput, MOST_FREIGHT } from '../../../shared/pricing/freight-input.ts';
import { containersNeeded } from '../../../shared/pricing/lane-rates.ts';
import type { OceanInput } from '../../../shared/pricing/ocean-input.ts';
import type { OceanQuote, OwnerQuote } from '../../../shared/pricing/owner-quote.ts';
import { marginAfterCommission } from '../../../shared/pricing/price-decision.ts';
import type { PricedProduct } from '../../../shared/pricing/quote-basis.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import { counterOfferFromPrice, priceFromMargin } from '../../../shared/pricing/tier-prices.ts';
import type {
  NegotiationInput,
  NegotiationPlan,
  NegotiationPlans,
} from '../../../shared/quotation/negotiation-input.ts';
import { type QuantityPricingContext, requestAtQuantity } from '../../../shared/quotation/quantity-tiers.ts';
import { formatGrouped, roundScaled } from '../../../shared/rounding.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';

const MOST_UNITS = 1e9;
const MOST_STEPS = 30;

const planNames = { volume: '加量换价', packaging: '简配置', leadTime: '延长交期', commitment: '阶梯承诺' };
type PlanKind = keyof typeof planNames;

/** What of a quote the plans are compared by. */
type PlanQuote = Pick<OwnerQuote, 'costPerUnit' | 'commissionRate' | 'costItems'> & {
  tiers: { floor: Pick<OwnerQuote['tiers']['floor'], 'marginPercent' | 'unitPrice'> };
  freight: { coverage: Record<'inland' | 'ocean', { included: boolean }> };
  ocean?: Pick<OceanQuote, 'status' | 'amount'>;
  resolvedCalculation: {
    ocean?: Pick<OceanInput, 'containerType'>;
    freight?: Pick<FreightInput, 'totalCbm' | 'totalKg'>;
  };
};

interface Negotiation {
  /** With the tiers that tell its costs. */
  product: PricedProduct;
  business: BusinessPricing;
  input: NegotiationInput;
  calculate: (request: LandedQuoteRequest) => Promise<PlanQuote>;
  /** The tiers that customers are offered. */
  saved: QuantityPricingContext | null;
}

interface Position extends Negotiation {
  current: PlanQuote;
  offeredPrice: number;
  targetMargin: number;
}

/** Four ways to grant a discount and still earn the target margin. Nothing is saved, and no rebate is ever paid here. */
export async function negotiationPlans(negotiation: Negotiation): Promise<NegotiationPlans> {
  const { business, input, calculate } = negotiation;
  const { currentUnitPrice, discountPercent } = input;
  const current = await calculate(input.request);
  const { costPerUnit, tiers } = current;
  const { offeredPrice } = counterOfferFromPrice({ currentUnitPrice, costPerUnit, discountPercent });
  const position = { ...negotiation, current, offeredPrice, targetMargin: business.marginTiers.target };
  return {
    offeredPrice,
    targetMargin: position.targetMargin,
    floorMargin: tiers.floor.marginPercent,
    plans: [
      await volumePlan(position),
      await packagingPlan(position),
      await leadTimePlan(position),
      commitmentPlan(position),
    ],
  };
}

async function volumePlan(position: Position): Promise<NegotiationPlan> {
  const { product, input, targetMargin } = position;
  const found = await sufficientQuantity(position);
  if (!found) {
    return unavailable(
      'volume',
      `按现有成本与运费，在最多 10 亿件内未找到恢复 ${targetMargin}% 毛利的数量；需要供应商量价或费用优惠。`,
    );
  }
  const { qty, quote } = found;
  const calculation =
    qty === input.request.qty ? input.request : requestAtQuantity(input.request, qty, product);
  const detail = `数量调整到 ${qty} ${product.unit}，按该数量重算票费、包装及运费；让价后毛利达到目标 ${targetMargin}%。`;
  return available(position, 'volume', detail, calculation, quote);
}

/**
 * The quantity given is one that earns the target margin; a smaller one may do so too, since costs follow no simple
 * curve. It first grows in leaps, over no tier of the costs, and then the last leap is halved again and again.
 */
async function sufficientQuantity(
  position: Position,
): Promise<{ qty: number; quote: PlanQuote } | undefined> {
  const { product, input, calculate, current } = position;
  const tierStarts = product.qtyTiers.map(({ minQty }) => minQty).toSorted((a, b) => a - b);
  let tooFew = input.request.qty;
  if (meetsTarget(position, current)) return { qty: tooFew, quote: current };
  let enough: { qty: number; quote: PlanQuote } | undefined;
  for (let step = 0; step < MOST_STEPS && tooFew < MOST_UNITS && !enough; step++) {
    const doubled = Math.min(tooFew * 2, MOST_UNITS);
    const qty = tierStarts.find((start) => start > tooFew && start < doubled) ?? doubled;
    const quote = await calculate(requestAtQuantity(input.request, qty, product));
    if (meetsTarget(position, quote)) enough = { qty, quote };
    else tooFew = qty;
  }
  while (enough && enough.qty - tooFew > 1) {
    const qty = Math.floor((tooFew + enough.qty) / 2);
    const quote = await calculate(requestAtQuantity(input.request, qty, product));
    if (meetsTarget(position, quote)) enough = { qty, quote };
    else tooFew = qty;
  }
  return enough;
}

function meetsTarget({ current, offeredPrice, targetMargin }: Position, quote: PlanQuote): boolean {
  // Goods that fit no truck have no freight in their price: they are not cheaper, only unknown.
  const lacksFreight = (['inland', 'ocean'] as const).some(
    (leg) => current.freight.coverage[leg].included && !quote.freight.coverage[leg].included,
  );
  return (
    !lacksFreight &&
    !outgrowsRequest(quote) &&
    !outgrowsTypedFreight(current, quote) &&
    priceFromMargin(quote.costPerUnit, targetMargin + quote.commissionRate) <= offeredPrice
  );
}

/** Totals end at what a request can hold: what larger loads pay is not worked out for all of them. */
function outgrowsRequest({ resolvedCalculation: { freight } }: PlanQuote): boolean {
  return Math.max(freight?.totalCbm ?? 0, freight?.totalKg ?? 0) >= MOST_FREIGHT;
}

/** What the user typed for the sea pays for the containers of this order, not for more of them. */
function outgrowsTypedFreight(current: PlanQuote, quote: PlanQuote): boolean {
  if (current.ocean?.status !== 'manual' || !current.ocean.amount) return false;
  const containers = ({ resolvedCalculation: { ocean, freight } }: PlanQuote) =>
    ocean ? containersNeeded(ocean.containerType, freight ?? {}) : 0;
  return containers(quote) > containers(current);
}

async function packagingPlan(position: Position): Promise<NegotiationPlan> {
  const { product, input, calculate, current } = position;
  const { request, packaging } = input;
  if (!packaging) {
    return unavailable('packaging', '需要你先填替代包装名称和每件包装成本；节省额必须经供应商确认。');
  }
  if (!current.costItems.some(({ key, perUnit }) => key === 'packaging' && perUnit > 0)) {
    return unavailable('packaging', '需要你先填包装成本，才能与替代包装比较。');
  }
  const { description, perUnit } = packaging;
  const calculation = conceding(request, { packagingPerUnit: perUnit, packagingDescription: description });
  const quote = await calculate(calculation);
  if (quote.costPerUnit >= current.costPerUnit) {
    return unavailable('packaging', '替代包装没有降低当前成本，请核实每件包装成本。');
  }
  const before = request.concession?.packagingDescription || product.packaging || '现有包装';
  const saving = formatGrouped(savingOf(current, quote), 4);
  const detail = `包装由「${before}」改为「${description}」，替代包装 ${perUnit} ${product.costCurrency}/件；核算成本每件下降 ${saving} ${request.currency}。`;
  return available(position, 'packaging', detail, calculation, quote);
}

async function leadTimePlan(position: Position): Promise<NegotiationPlan> {
  const { product, input, calculate, current } = position;
  const { request, production } = input;
  if (!production) {
    return unavailable('leadTime', '需要你先填新交期和供应商确认的含税单价；延长天数本身不会自动降低成本。');
  }
  const { leadTime, invoicedUnitPrice } = production;
  const calculation = conceding(request, { exwUnitPrice: invoicedUnitPrice, leadTime });
  const quote = await calculate(calculation);
  if (quote.costPerUnit >= current.costPerUnit) {
    return unavailable('leadTime', '该供应商报价没有降低当前成本，请核实含税单价。');
  }
  const before = request.concession?.leadTime || product.leadTime || '现有约定';
  const saving = formatGrouped(savingOf(current, quote), 4);
  const detail = `交期由「${before}」改为「${leadTime}」，供应商含税价 ${invoicedUnitPrice} ${product.costCurrency}/件；重新核算退税及资金占用后成本下降 ${saving} ${request.currency}/件。资金占用天数仍按本单填写值，请按真实账期复核。`;
  return available(position, 'leadTime', detail, calculation, quote);
}

/** The price stays; a rebate is promised for the quantity of a year. */
function commitmentPlan(position: Position): NegotiationPlan {
  const { product, input, current, saved } = position;
  const { request, currentUnitPrice, discountPercent } = input;
  const isLike =
    saved?.currency === request.currency && saved.request.deliveryPlace === request.deliveryPlace;
  const tier = isLike
    ? saved.rows.find(({ qty, unitPrice }) => qty > request.qty && unitPrice < currentUnitPrice)
    : undefined;
  if (!tier) {
    return unavailable('commitment', '需要先生成同币种、同交付条件的数量阶梯，才能确定累计数量和返点依据。');
  }
  const price = roundScaled(currentUnitPrice, 4);
  const tierDiscount = (roundScaled(price - tier.unitPrice, 4) / price) * 100;
  const rebatePercent = cutTo4(Math.min(discountPercent, tierDiscount));
  const calculation = conceding(request, { annualQty: tier.qty, rebatePercent });
  // The whole rebate is put aside from this shipment, as if it were a commission.
  const commissionRate = current.commissionRate + rebatePercent;
  const floorPrice = priceFromMargin(current.costPerUnit, current.tiers.floor.marginPercent + commissionRate);
  const detail = `本次单价不降；年累计达到 ${tier.qty} ${product.unit}后返点 ${rebatePercent.toFixed(4)}%（以已保存 ${tier.qty} 件阶梯价 ${tier.unitPrice} 为上限）。毛利已按本票全额预留返点核算，不假定全年票费合并；采用仅记录本单约定，不自动执行返点。`;
  const quote = {
    ...current,
    commissionRate,
    tiers: { floor: { ...current.tiers.floor, unitPrice: floorPrice } },
  };
  return available(position, 'commitment', detail, calculation, quote, currentUnitPrice);
}

/** Never more than was agreed. 3 % must not become 2.9999 because of a binary fraction. */
function cutTo4(percent: number): number {
  const rounded = roundScaled(percent, 4);
  return rounded > percent + 1e-9 ? roundScaled(rounded - 0.0001, 4) : rounded;
}

function conceding(
  request: LandedQuoteRequest,
  concession: NonNullable<LandedQuoteRequest['concession']>,
): LandedQuoteRequest {
  return { ...request, concession: { ...request.concession, ...concession } };
}

function available(
  { current, offeredPrice }: Position,
  kind: PlanKind,
  detail: string,
  calculation: LandedQuoteRequest,
  quote: PlanQuote,
  unitPrice = offeredPrice,
): NegotiationPlan {
  return {
    kind,
    name: planNames[kind],
    detail,
    available: true,
    qty: calculation.qty,
    unitPrice,
    marginPercent: marginAfterCommission(quote, unitPrice),
    belowFloor: unitPrice < quote.tiers.floor.unitPrice,
    calculation,
    savingPerUnit: savingOf(current, quote),
  };
}

function unavailable(kind: PlanKind, reason: string): NegotiationPlan {
  return { kind, name: planNames[kind], detail: reason, available: false, reason };
}

function savingOf(current: PlanQuote, quote: PlanQuote): number {
  return roundScaled(current.costPerUnit - quote.costPerUnit, 4);
}
