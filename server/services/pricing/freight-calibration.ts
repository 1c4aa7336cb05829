import { createHash } from 'node:crypto';
import type { FreightConfig } from '../../../shared/pricing/freight-config.ts';
import type { FreightInput } from '../../../shared/pricing/freight-input.ts';
import { type FreightQuote, pickLtlTier } from '../../../shared/pricing/freight-rates.ts';
import { findCity } from '../../../shared/pricing/sources/distance.ts';
import { detectRegion } from '../../../shared/pricing/sources/region.ts';

/** What a forwarder really asked. It corrects every later estimate into the same region, over a like distance. */
export interface FreightCalibration {
  bias: number;
  calculated: number;
  actual: number;
  updatedAt: string;
  /** For the user; absent in the oldest ones. */
  scope?: string;
}

const modeNames = { ltl: '零担', ftl: '整车' };

/** Names two places, or two texts, in this order; neither case nor blanks around them count. */
export function routeKey(from: string, to: string): string {
  const ends = [from, to].map((end) => end.trim().toLowerCase());
  return createHash('sha256').update(JSON.stringify(ends)).digest('hex');
}

/** Where a calibration counts: the delivery address decides, not the one that the goods leave from. */
export function calibrationScope(
  config: FreightConfig,
  destination: string,
  distanceKm: number,
  { mode, truckModel = '' }: { mode: FreightQuote['mode']; truckModel?: string | undefined },
): { key: string; label: string } {
  const region = detectRegion(destination) ?? findCity(destination)?.name ?? destination.trim().toLowerCase();
  const band = pickLtlTier(config.ltl, distanceKm)?.maxKm ?? null;
  const bandName = band === 300 ? '≤300 km' : band === 800 ? '300–800 km' : '>800 km';
  const truck = truckModel && ` ${truckModel}`;
  return {
    key: `region:${routeKey(region, JSON.stringify([band, mode, truckModel]))}`,
    label: `${region} · ${bandName} · ${modeNames[mode]}${truck}`,
  };
}

/** Calibrations used to count for a single way. */
export function earlierCalibrationKey({ origin, destination, mode, truckModel = '' }: FreightInput): string {
  return `${routeKey(origin, destination)}:${mode}:${truckModel}`;
}
