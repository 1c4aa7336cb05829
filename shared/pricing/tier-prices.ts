import { roundFixed, roundScaled } from '../rounding.ts';
import type { BusinessPricing } from '../settings/workbench-settings.ts';
import { PricingRefusal } from './pricing-refusal.ts';

// Margins are shares of the selling price: a cost of 100 at 10 % sells at 111.11, not at 110.

const tierLabels = { floor: '底线价', target: '目标价', list: '挂牌价' };

export interface PriceTier {
  key: keyof typeof tierLabels;
  label: string;
  unitPrice: number;
  marginPercent: number;
  profitPerUnit: number;
  /** How far it lies above the next lower one; null for the lowest. */
  headroom: number | null;
}

export function priceFromMargin(costPerUnit: number, marginPercent: number): number {
  if (!(Number.isFinite(costPerUnit) && costPerUnit >= 0)) throw new PricingRefusal('成本必须是非负数');
  if (!(marginPercent >= 0 && marginPercent < 100)) {
    throw new PricingRefusal('毛利率必须在 0–100% 之间（不含 100）');
  }
  return roundScaled(costPerUnit / (1 - marginPercent / 100), 4);
}

/** Of a lower price less is left than the goods cost, once commission and reserved rebate are paid. */
export function breakEvenPrice(quote: { costPerUnit: number; commissionRate: number }): number {
  return priceFromMargin(quote.costPerUnit, quote.commissionRate);
}

export function tierPrices(
  costPerUnit: number,
  margins: Pick<BusinessPricing['marginTiers'], 'floor' | 'target' | 'list'>,
) {
  const { floor, target, list } = margins;
  if (floor > target) throw new PricingRefusal('底线毛利不能高于目标毛利');
  if (target > list) throw new PricingRefusal('目标毛利不能高于挂牌毛利');
  const tier = (key: PriceTier['key'], below?: PriceTier): PriceTier => {
    const unitPrice = priceFromMargin(costPerUnit, margins[key]);
    return {
      key,
      label: tierLabels[key],
      unitPrice,
      marginPercent: roundScaled(margins[key], 2),
      profitPerUnit: roundScaled(unitPrice - costPerUnit, 4),
      headroom: below ? Math.max(0, roundScaled(unitPrice - below.unitPrice, 4)) : null,
    };
  };
  const floorTier = tier('floor');
  const targetTier = tier('target', floorTier);
  const listTier = tier('list', targetTier);

  const warnings: string[] = [];
  // Eight decimals drop only what binary numbers add.
  const spread = roundFixed(list - floor, 8);
  if (spread > 12) {
    warnings.push(`挂牌价到底线价的空间有 ${roundScaled(spread, 1)} 个百分点，客户可能一次砍到底`);
  }
  if (floor < 3) warnings.push(`底线毛利只有 ${floor}%，运费或汇率一点波动就会亏损`);
  if (roundFixed(target - floor, 8) < 3) warnings.push('目标价与底线价差距太小，缺少让步空间');
  return {
    costPerUnit: roundScaled(costPerUnit, 4),
    tiers: { floor: floorTier, target: targetTier, list: listTier },
    totalHeadroom: roundScaled(listTier.unitPrice - floorTier.unitPrice, 4),
    warnings,
  };
}

/** What is left of the margin after a discount on the present price. */
export function counterOfferFromPrice(input: {
  currentUnitPrice: number;
  costPerUnit: number;
  discountPercent: number;
}) {
  const { currentUnitPrice, costPerUnit, discountPercent } = input;
  if (!(discountPercent >= 0 && discountPercent < 100)) {
    throw new PricingRefusal('降幅必须在 0–100% 之间（不含 100）');
  }
  const offeredPrice = roundScaled(currentUnitPrice * (1 - discountPercent / 100), 4);
  const profitPerUnit = roundScaled(offeredPrice - costPerUnit, 4);
  return {
    offeredPrice,
    marginPercent: offeredPrice === 0 ? 0 : roundScaled((profitPerUnit / offeredPrice) * 100, 2),
    belowFloor: profitPerUnit < 0,
    profitPerUnit,
  };
}
