import { roundScaled } from '../rounding.ts';
import type { LtlTier, TruckRate } from './freight-config.ts';
import { PricingRefusal } from './pricing-refusal.ts';

// The price of one shipment inside the country, from the owner's own rates, and what a real invoice teaches about it.

export interface FreightQuote {
  cost: number;
  /** The calculation, for the user. */
  basis: string;
  mode: 'ftl' | 'ltl';
  minChargeApplied: boolean;
}

/** The band ends with its last kilometre: 300 km is still short. */
export function pickLtlTier(tiers: LtlTier[], distanceKm: number): LtlTier | null {
  if (!(Number.isFinite(distanceKm) && distanceKm > 0)) return null;
  const end = ({ maxKm }: LtlTier) => maxKm ?? Number.POSITIVE_INFINITY;
  return tiers.toSorted((a, b) => end(a) - end(b)).find((tier) => end(tier) >= distanceKm) ?? null;
}

/** One truck, however full. */
export function truckFreight(
  { model, baseFee, ratePerKm }: Pick<TruckRate, 'model' | 'baseFee' | 'ratePerKm'>,
  distanceKm: number,
): FreightQuote {
  if (!(Number.isFinite(distanceKm) && distanceKm > 0)) throw new PricingRefusal('里程必须是正数');
  return {
    cost: roundScaled(baseFee + ratePerKm * distanceKm, 2),
    basis: `${model}：起步 ${baseFee} + ${ratePerKm} 元/km × ${distanceKm} km`,
    mode: 'ftl',
    minChargeApplied: false,
  };
}

/** Volume and weight have prices of their own. The higher one is paid, and at least the minimum. */
export function ltlFreight(
  tiers: LtlTier[],
  distanceKm: number,
  totalCbm: number,
  totalKg: number,
): FreightQuote {
  const tier = pickLtlTier(tiers, distanceKm);
  if (!tier) throw new PricingRefusal('当前里程没有对应的零担价档，请补充配置');
  const { ratePerCbm, ratePerKg, minCharge } = tier;
  const byVolume = ratePerCbm * totalCbm;
  const byWeight = ratePerKg * totalKg;
  const charge = Math.max(byVolume, byWeight);
  const minChargeApplied = minCharge > charge;
  const basis =
    byVolume >= byWeight
      ? `零担按体积：${totalCbm} CBM × ${ratePerCbm} 元`
      : `零担按重量：${totalKg} kg × ${ratePerKg} 元`;
  return {
    cost: roundScaled(Math.max(charge, minCharge), 2),
    basis: minChargeApplied ? `${basis}，低于最低一票 ${minCharge} 元，按最低一票计` : basis,
    mode: 'ltl',
    minChargeApplied,
  };
}

/** By how much a real price differs from the calculated one. It is kept beside the rates, never written into them. */
export function biasFromActual(calculated: number, actual: number): number | null {
  const isPrice = (value: number) => Number.isFinite(value) && value > 0;
  return isPrice(calculated) && isPrice(actual) ? roundScaled(actual / calculated, 4) : null;
}

export function applyBias(
  cost: number,
  factor: number | null | undefined,
): { cost: number; applied: boolean } {
  return factor && Number.isFinite(factor) && factor > 0
    ? { cost: roundScaled(cost * factor, 2), applied: true }
    : { cost, applied: false };
}

export function freightRange(cost: number, spreadPercent = 12): { low: number; high: number } {
  const spread = Math.max(0, spreadPercent) / 100;
  return { low: roundScaled(cost * (1 - spread), 2), high: roundScaled(cost * (1 + spread), 2) };
}
