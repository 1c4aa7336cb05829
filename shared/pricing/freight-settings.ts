import { z } from 'zod';
import { text } from '../field-schemas.ts';
import type { FreightConfig, validateFreightConfig } from './freight-config.ts';

// What the server keeps and finds out for transport inside the country.

export interface FreightSettings {
  config: FreightConfig | null;
  check: ReturnType<typeof validateFreightConfig>;
  /** Where it all lies. */
  configFile: string;
}

export interface RouteDistance {
  /** Typed or remembered, from the map service, estimated without it, or not known. */
  source: 'manual' | 'automatic' | 'estimate' | 'missing';
  distanceKm: number | null;
  durationMinutes?: number;
  provider?: string;
  warning?: string;
  remembered?: boolean;
}

/** Amounts are in yuan and for the whole shipment. */
export interface FreightEstimate {
  status: 'unconfigured' | 'missing' | 'ready';
  cost: number | null;
  /** Before any correction by a real price. */
  baseCost: number | null;
  range: { low: number; high: number } | null;
  bias: number | null;
  source: 'missing' | 'automatic' | 'manual';
  /** The calculation, for the user. */
  basis: string;
  route: RouteDistance;
  warnings: string[];
  /** What an estimate still needs. */
  missing: string[];
  mode?: 'ltl' | 'ftl';
  truckModel?: string;
  /** Where the band of the part load ends; null: nowhere. */
  tierMaxKm?: number | null;
  suggestion?: string;
  suggestionNote?: string;
  /** The real price that corrected this one. */
  calibration?: {
    calculated: number;
    actual: number;
    deviationPercent: number;
    updatedAt: string;
    scope: string;
  };
}

/** Keys of the map and the tariff service. An empty one switches the service off. */
export const sourceKeysSchema = z.strictObject({
  amap: text(4096).exactOptional(),
  hsciq: text(4096).exactOptional(),
});
export type SourceKeys = z.infer<typeof sourceKeysSchema>;
export type SourceKind = keyof SourceKeys;

interface SourceStatus {
  configured: boolean;
  /** The beginning of the key. */
  mask: string;
  source: '设置' | '环境变量' | '未配置';
}
export type DataSourceStatus = Record<SourceKind, SourceStatus> & { configFile: string };

export interface DataSourceTest {
  results: { kind: 'geocode' | 'route' | 'tariff'; ok: boolean; elapsedMs: number; message: string }[];
}
