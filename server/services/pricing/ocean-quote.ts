import type { Currency } from '../../../shared/currencies.ts';
import type { FreightInput } from '../../../shared/pricing/freight-input.ts';
import { containersNeeded, laneCharge, laneRateStatus } from '../../../shared/pricing/lane-rates.ts';
import type { OceanInput } from '../../../shared/pricing/ocean-input.ts';
import type { OceanQuote } from '../../../shared/pricing/owner-quote.ts';
import { type ConversionResolver, converted, type QuoteLookups } from './quote-lookups.ts';

/** The amount that the user typed, else the owner's rate for the lane. */
export async function resolveOcean(
  lookups: Pick<QuoteLookups, 'lane' | 'today'>,
  ocean: OceanInput,
  shipment: Pick<FreightInput, 'totalCbm' | 'totalKg'>,
  costCurrency: Currency,
  conversions: ConversionResolver,
): Promise<OceanQuote> {
  const { currency, manualAmount, containerCount } = ocean;
  const missing: OceanQuote = {
    status: 'missing',
    source: 'missing',
    amount: null,
    currency,
    costAmount: null,
    costCurrency,
    rt: null,
    lane: null,
    expired: false,
    message: '无该航线运价',
  };
  if (manualAmount !== undefined) {
    return {
      ...missing,
      status: 'manual',
      source: 'input',
      amount: manualAmount,
      costAmount: await converted(manualAmount, currency, costCurrency, conversions),
      message: '本票手填海运费 · 不写入运价表',
    };
  }
  if (ocean.useManual) return { ...missing, message: '请填写本票海运费；明确免运费请填 0' };

  const lane = ocean.originPort && ocean.destinationPort ? await lookups.lane(ocean) : null;
  if (!lane) return missing;
  // Every container that the goods need is charged, also where the user named fewer: that number belongs to one quantity,
  // and the same request is priced at others, for tiers and plans. Goods left on the quay would make the price a loss.
  // The cost line names the count: who knows how to load tighter can type the amount instead.
  const containers = Math.max(containerCount, containersNeeded(lane.containerType, shipment));
  const { amount, rt } = laneCharge(lane, { ...shipment, containerCount: containers });
  const expired = laneRateStatus(lane, lookups.today) === '已过期';
  return {
    ...missing,
    status: 'matched',
    source: 'lane',
    amount,
    currency: lane.currency,
    costAmount: await converted(amount, lane.currency, costCurrency, conversions),
    rt,
    lane,
    expired,
    message:
      (expired ? `运价已于 ${lane.validUntil} 过期` : `来自运价表 · 有效期至 ${lane.validUntil}`) +
      (containers > containerCount ? ` · ${containerCount} 柜装不下，按 ${containers} 柜计` : ''),
  };
}
