import {
  type FreightConfig,
  type TruckRate,
  validateFreightConfig,
} from '../../../shared/pricing/freight-config.ts';
import type { FreightInput } from '../../../shared/pricing/freight-input.ts';
import {
  applyBias,
  type FreightQuote,
  freightRange,
  ltlFreight,
  pickLtlTier,
  truckFreight,
} from '../../../shared/pricing/freight-rates.ts';
import type { FreightEstimate, RouteDistance } from '../../../shared/pricing/freight-settings.ts';
import { inlandFreight } from '../../../shared/pricing/inland-freight.ts';
import { calibrationScope, earlierCalibrationKey, type FreightCalibration } from './freight-calibration.ts';

interface Shipment {
  distanceKm: number;
  totalCbm: number;
  totalKg: number;
}

/** The cheapest way that the owner's rates offer. What stands against an estimate is told, and never a failure. */
export function freightEstimate(given: {
  config: FreightConfig | undefined;
  calibrations: Record<string, FreightCalibration>;
  input: FreightInput;
  route: RouteDistance;
  today: string;
}): FreightEstimate {
  const { config, calibrations, input, route, today } = given;
  const { ready, missing, warnings } = validateFreightConfig(config, today);
  const nothing: FreightEstimate = {
    status: 'missing',
    cost: null,
    baseCost: null,
    range: null,
    bias: null,
    source: 'missing',
    basis: '',
    route,
    warnings,
    missing,
  };
  if (!config || !ready) return { ...nothing, status: 'unconfigured' };
  const { totalCbm = 0, totalKg = 0 } = input;
  if (!route.distanceKm) return { ...nothing, missing: ['线路里程'] };
  if (!totalCbm && !totalKg) return { ...nothing, missing: ['货物总体积或总重量'] };

  const shipment = { distanceKm: route.distanceKm, totalCbm, totalKg };
  const trucks = fittingTrucks(config, input);
  const best = cheapestWay(config, trucks, input.mode, shipment);
  if (!best) return { ...nothing, missing: ['符合载重、容积的车型'] };

  const scope = calibrationScope(config, input.destination, shipment.distanceKm, best);
  const calibration = calibrations[scope.key] ?? calibrations[earlierCalibrationKey(input)];
  // The factor is rounded; for the very price that it was learnt from the real one is known.
  const isKnown = calibration?.calculated === best.cost;
  const cost = isKnown ? calibration.actual : applyBias(best.cost, calibration?.bias).cost;
  const suggestion = advice(config, trucks, best.mode, shipment);
  return {
    ...nothing,
    status: 'ready',
    cost,
    baseCost: best.cost,
    range: freightRange(cost),
    bias: calibration?.bias ?? null,
    source: calibration ? 'manual' : 'automatic',
    basis: calibration ? `${best.basis}；已按真实货代价校准` : best.basis,
    missing: [],
    mode: best.mode,
    ...(best.truckModel !== undefined
      ? { truckModel: best.truckModel }
      : { tierMaxKm: pickLtlTier(config.ltl, shipment.distanceKm)?.maxKm ?? null }),
    ...(suggestion && { suggestion }),
    ...(calibration && {
      ...(suggestion && { suggestionNote: '凑单建议按未校准的模板原价比较' }),
      calibration: {
        calculated: calibration.calculated,
        actual: calibration.actual,
        deviationPercent: (calibration.actual / calibration.calculated - 1) * 100,
        updatedAt: calibration.updatedAt,
        scope: calibration.scope ?? '原来确认的这条线路',
      },
    }),
  };
}

/** A shipment is never split over several trucks. */
function fittingTrucks({ trucks }: FreightConfig, input: FreightInput): TruckRate[] {
  const { truckModel, totalCbm = 0, totalKg = 0 } = input;
  return trucks.filter(
    ({ model, capacityCbm, capacityKg }) =>
      (!truckModel || model === truckModel) && capacityCbm >= totalCbm && capacityKg >= totalKg,
  );
}

/** At the same price it goes with others. */
function cheapestWay(
  { ltl }: FreightConfig,
  trucks: TruckRate[],
  mode: FreightInput['mode'],
  { distanceKm, totalCbm, totalKg }: Shipment,
): (FreightQuote & { truckModel?: string }) | undefined {
  const byTruck = trucks.map((truck) => ({ ...truckFreight(truck, distanceKm), truckModel: truck.model }));
  const ways = [
    ...(mode === 'ftl' ? [] : [ltlFreight(ltl, distanceKm, totalCbm, totalKg)]),
    ...(mode === 'ltl' ? [] : byTruck),
  ];
  return ways.toSorted((a, b) => a.cost - b.cost)[0];
}

/** Whether more goods would make it cheaper, by the owner's own rates alone. */
function advice(
  { ltl }: FreightConfig,
  trucks: TruckRate[],
  mode: FreightQuote['mode'],
  shipment: Shipment,
): string | undefined {
  const { distanceKm, totalKg } = shipment;
  const tier = pickLtlTier(ltl, distanceKm);
  if (!tier || trucks.length === 0) return undefined;
  const { ratePerCbm, ratePerKg, minCharge } = tier;
  const { best, options, suggestion } = inlandFreight({
    ...shipment,
    mode,
    trucks: trucks.map((truck) => ({ ...truck, label: truck.model })),
    ltl: { ratePerCbm, ratePerKg, minimumCharge: minCharge },
  });
  const byTruck = options.find(({ truck }) => truck);
  if (best.kind === 'ftl' || !byTruck?.truck) return suggestion;
  // A truck that stays dearer even when it is full is never the better way.
  const full = ltlFreight(ltl, distanceKm, byTruck.truck.capacityCbm, totalKg);
  return full.cost < byTruck.cost ? undefined : suggestion;
}
