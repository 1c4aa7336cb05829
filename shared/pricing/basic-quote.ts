import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import type { ProductInput } from '../products/product.ts';
import { roundFixed } from '../rounding.ts';
import { profitModeSchema, type WorkbenchSettings } from '../settings/workbench-settings.ts';
import { type Fee, feeLabels, incoterms, riskNotes, termFees } from './incoterm-fees.ts';
import { PricingRefusal } from './pricing-refusal.ts';
import { feeBasis, feePerUnit, isPayable, type ProductFee, tierAt, totalIn } from './quote-basis.ts';

export const quoteRequestSchema = z.strictObject({
  incoterm: z.enum(incoterms).default('FOB'),
  currency: currencySchema.default('USD'),
  qty: z.int().min(1).max(1e9),
  profitMode: profitModeSchema.exactOptional(),
  profitRate: z.number().min(0).max(100).exactOptional(),
});
type QuoteRequest = z.infer<typeof quoteRequestSchema>;
type PricingDefaults = Pick<WorkbenchSettings['pricing'], 'profitMode' | 'profitRate' | 'minProfitRate'>;

/** Paid after the goods have arrived, so the premium does not cover them. */
const uninsured: Fee[] = ['exwPrice', 'insurance', 'duty', 'destinationCharges', 'lastMile', 'unloadingCost'];

/** A price from the product's own fees and a profit rate, without rebate, freight rates or margin tiers. */
export function calculateQuote(
  product: ProductInput,
  request: QuoteRequest,
  conversionRate: number,
  defaults: PricingDefaults,
) {
  if (!(Number.isFinite(conversionRate) && conversionRate > 0)) {
    throw new PricingRefusal('汇率不可用，请手动设置后重试');
  }
  const { incoterm, currency, qty, profitRate } = request;
  if (profitRate !== undefined && !(profitRate >= 0 && profitRate <= 100)) {
    throw new PricingRefusal('利润率必须在 0–100% 之间');
  }
  const quote = evaluate(product, request, conversionRate, defaults);
  const converted = (amount: number, decimals = 4) => roundFixed(amount * conversionRate, decimals);
  const minProfitRate = product.minProfitRate ?? defaults.minProfitRate;
  const isTooLow = minProfitRate !== null && minProfitRate > 0 && quote.profitMargin < minProfitRate;

  const [next] = product.qtyTiers
    .filter(({ minQty }) => minQty > qty)
    .toSorted((a, b) => a.minQty - b.minQty);
  const nextPrice =
    next && evaluate(product, { ...request, qty: next.minQty }, conversionRate, defaults).unitPrice;
  const { unitPrice, totalPrice, tier, components } = quote;
  return {
    incoterm,
    currency,
    unitPrice,
    totalPrice,
    costAmount: converted(quote.subtotal),
    profitAmount: converted(quote.profit),
    commissionAmount: converted(quote.commission),
    profitMargin: quote.profitMargin,
    profitMode: quote.profitMode,
    profitRate: quote.profitRate,
    minProfitRate,
    warning: isTooLow ? `当前毛利率 ${quote.profitMargin.toFixed(1)}%，低于底线 ${minProfitRate}%` : null,
    orderCharges: components
      .filter(({ basis }) => basis && basis !== 'perUnit')
      .map(({ key, perUnit, basis }) => ({
        key,
        label: feeLabels[key],
        basis,
        amount: converted(perUnit * qty),
        perUnit: converted(perUnit),
      })),
    breakdown: [{ label: '商品报价', quantity: qty, unitPrice, totalPrice }],
    riskNote: riskNotes[incoterm],
    nextTier:
      next && nextPrice !== undefined
        ? { qty: next.minQty - qty, savePerUnit: Math.max(0, roundFixed(unitPrice - nextPrice, 4)) }
        : null,
    matchedTier: tier ? { minQty: tier.minQty, maxQty: tier.maxQty } : null,
    costBreakdown: components.map(({ key, perUnit }) => ({
      key,
      label: feeLabels[key],
      perUnit: converted(perUnit, 6),
    })),
  };
}

function evaluate(
  product: ProductInput,
  request: QuoteRequest,
  conversionRate: number,
  defaults: PricingDefaults,
) {
  const { incoterm, currency, qty } = request;
  const tier = tierAt(product, qty);
  const base = tier?.basePrice ?? product.exwPrice;
  if (base === null) throw new PricingRefusal('请填写 EXW 基价，或补全当前数量对应的阶梯价');

  const fees = termFees[incoterm];
  const feeOf = (fee: Fee) => feePerUnit(product, fee as ProductFee, qty);
  const insured = fees.filter((fee) => !uninsured.includes(fee)).reduce((sum, fee) => sum + feeOf(fee), base);
  const premium = (insured * 1.1 * product.insuranceRate) / 100;
  const amounts: Partial<Record<Fee, number>> = {
    exwPrice: base,
    insurance: premium,
    duty: ((insured + premium) * product.importDutyRate) / 100,
  };
  const components: { key: Fee; perUnit: number; basis?: string }[] = [...fees, 'bankFee' as const].map(
    (key) => {
      const known = amounts[key];
      if (known !== undefined) return { key, perUnit: known };
      return { key, perUnit: feeOf(key), basis: feeBasis(product, key as ProductFee) };
    },
  );
  const subtotal = components.reduce((sum, { perUnit }) => sum + perUnit, 0);

  const profitMode = request.profitMode ?? product.profitMode ?? defaults.profitMode;
  const profitRate = request.profitRate ?? product.profitRate ?? defaults.profitRate;
  const beforeCommission = withProfit(subtotal, profitMode, profitRate);
  const profit = beforeCommission - subtotal;
  // A commission is a share of the selling price, not of the cost.
  const raw = beforeCommission / (1 - product.commissionRate / 100);
  const commission = raw - beforeCommission;
  components.push({ key: 'commission', perUnit: commission });

  const unitPrice = roundFixed(raw * conversionRate, 4);
  const totalPrice = totalIn(currency, unitPrice * qty);
  if (!isPayable(totalPrice)) throw new PricingRefusal('报价金额过大，请检查数量、费用及费率');
  const profitMargin = raw === 0 ? 0 : roundFixed((profit / raw) * 100, 1);
  return {
    tier,
    components,
    subtotal,
    profit,
    commission,
    unitPrice,
    totalPrice,
    profitMargin,
    profitMode,
    profitRate,
  };
}

function withProfit(cost: number, mode: string, rate: number | null): number {
  if (mode === 'none') return cost;
  if (rate === null) {
    throw new PricingRefusal('请填写产品利润率，或在报价默认设置中配置；也可明确选择不计利润');
  }
  if (mode !== 'margin') return cost * (1 + rate / 100);
  if (rate === 100) throw new PricingRefusal('售价毛利率必须小于 100%');
  return cost / (1 - rate / 100);
}
