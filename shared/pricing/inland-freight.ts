import { formatGrouped, roundScaled } from '../rounding.ts';
import type { FreightInput } from './freight-input.ts';
import { PricingRefusal } from './pricing-refusal.ts';

// One shipment inside the country, by truck and as a part load. A truck is paid whole, a part load by its volume or
// weight, so the two are worked out apart and only then compared.

interface FreightTruck {
  model: string;
  label: string;
  baseFee: number;
  ratePerKm: number;
  capacityCbm: number;
  capacityKg: number;
}

interface FreightLtlRates {
  ratePerKg: number;
  /** Else what `volumeFactor` kilograms cost. */
  ratePerCbm?: number;
  minimumCharge: number;
  volumeFactor?: number;
}

// For reference, with boxes four fifths full. Estimates for owners use their own rates.
export const DEFAULT_TRUCKS: FreightTruck[] = [
  { model: '4.2m', label: '4.2m 厢车', baseFee: 600, ratePerKm: 4.5, capacityCbm: 18, capacityKg: 2500 },
  { model: '6.8m', label: '6.8m 厢车', baseFee: 900, ratePerKm: 6, capacityCbm: 38, capacityKg: 8000 },
  { model: '9.6m', label: '9.6m 厢车', baseFee: 1300, ratePerKm: 7.5, capacityCbm: 58, capacityKg: 15_000 },
  { model: '13m', label: '13m 高栏', baseFee: 1800, ratePerKm: 9, capacityCbm: 80, capacityKg: 28_000 },
];
export const DEFAULT_LTL: FreightLtlRates = {
  ratePerKg: 0.9,
  ratePerCbm: 380,
  minimumCharge: 300,
  volumeFactor: 300,
};

export interface InlandFreightOption {
  kind: 'ftl' | 'ltl';
  label: string;
  cost: number;
  /** 0 for a part load. */
  trucksNeeded: number;
  costPerCbm: number;
  costPerKg: number;
  /** The calculation, for the user. */
  detail: string;
  /** Absent for a part load. */
  truck?: FreightTruck;
}

export interface InlandFreightResult {
  distanceKm: number;
  totalCbm: number;
  totalKg: number;
  best: InlandFreightOption;
  /** The cheapest first. */
  options: InlandFreightOption[];
  /** How full a single truck is, in percent of its volume. */
  loadFactor: number;
  suggestion?: string;
  warnings: string[];
}

interface Shipment {
  distanceKm: number;
  totalCbm: number;
  totalKg: number;
}

type TruckOption = InlandFreightOption & { truck: FreightTruck };

export function inlandFreight(
  input: Shipment & { trucks?: FreightTruck[]; ltl?: FreightLtlRates; mode?: FreightInput['mode'] },
): InlandFreightResult {
  const { distanceKm, totalCbm, totalKg, trucks = DEFAULT_TRUCKS, ltl = DEFAULT_LTL, mode = 'auto' } = input;
  if (!(Number.isFinite(distanceKm) && distanceKm > 0)) throw new PricingRefusal('里程必须大于 0 公里');
  if (!(Number.isFinite(totalCbm) && totalCbm >= 0)) throw new PricingRefusal('总体积不能为负数');
  if (!(Number.isFinite(totalKg) && totalKg >= 0)) throw new PricingRefusal('总重量不能为负数');
  if (totalCbm === 0 && totalKg === 0) throw new PricingRefusal('总体积与总重量不能同时为 0');

  const warnings: string[] = [];
  const byTruck = truckOptions(input, trucks);
  const [cheapestTruck] = byTruck;
  if (!cheapestTruck) throw new PricingRefusal('至少需要一个车型模板');
  const { trucksNeeded, label } = cheapestTruck;
  if (trucksNeeded > 1) {
    warnings.push(`一辆车装不下，最少需要 ${trucksNeeded} 车（${label}）；拆成零担或分批走可能更省`);
  }

  const partLoad = ltlOption(input, ltl);
  const options = [...byTruck, partLoad].toSorted((a, b) => a.cost - b.cost);
  const truckIsCheaper = cheapestTruck.cost <= partLoad.cost;
  const takesTruck = mode === 'ftl' || (mode === 'auto' && truckIsCheaper);
  const gap = cheapestTruck.cost / partLoad.cost;
  if (!takesTruck && totalCbm > 0 && gap > 1 && gap < 1.1) {
    warnings.push('零担价已经接近包车价，客户催得急时包车更快，差价很小');
  }
  const suggestion = buildSuggestion(
    input,
    cheapestTruck,
    takesTruck ? null : { option: partLoad, rates: ltl },
  );
  return {
    distanceKm,
    totalCbm: roundScaled(totalCbm, 4),
    totalKg: roundScaled(totalKg, 2),
    best: takesTruck ? cheapestTruck : partLoad,
    options,
    loadFactor:
      takesTruck && trucksNeeded === 1
        ? roundScaled((totalCbm / cheapestTruck.truck.capacityCbm) * 100, 1)
        : 0,
    ...(suggestion && { suggestion }),
    warnings,
  };
}

/** Every truck that carries it all, the cheapest first; if none does, the cheapest convoy alone. */
function truckOptions(shipment: Shipment, trucks: FreightTruck[]): TruckOption[] {
  const options = trucks.map((truck) => truckOption(shipment, truck)).toSorted((a, b) => a.cost - b.cost);
  const single = options.filter(({ trucksNeeded }) => trucksNeeded === 1);
  return single.length > 0 ? single : options.slice(0, 1);
}

function truckOption(shipment: Shipment, truck: FreightTruck): TruckOption {
  const { distanceKm, totalCbm, totalKg } = shipment;
  const { label, baseFee, ratePerKm, capacityCbm, capacityKg } = truck;
  const trucksNeeded = Math.max(1, Math.ceil(totalCbm / capacityCbm), Math.ceil(totalKg / capacityKg));
  const oneTruck = baseFee + ratePerKm * distanceKm;
  let detail = `${label}：起步 ${money(baseFee)} + ${ratePerKm} 元/km × ${distanceKm} km`;
  if (trucksNeeded > 1) {
    const excess = [
      ...(totalCbm > capacityCbm ? [`体积超 ${roundScaled(totalCbm - capacityCbm, 2)} CBM`] : []),
      ...(totalKg > capacityKg ? [`重量超 ${roundScaled(totalKg - capacityKg, 0)} kg`] : []),
    ];
    detail += ` = ${money(oneTruck)} × ${trucksNeeded} 车（${excess.join('，')}）`;
  }
  return {
    kind: 'ftl',
    label: trucksNeeded > 1 ? `${label} × ${trucksNeeded}` : label,
    ...costs(oneTruck * trucksNeeded, shipment),
    trucksNeeded,
    detail,
    truck,
  };
}

function ltlOption(shipment: Shipment, rates: FreightLtlRates): InlandFreightOption {
  const { totalCbm, totalKg } = shipment;
  const { ratePerKg, minimumCharge } = rates;
  const byWeight = totalKg * ratePerKg;
  const byVolume = totalCbm * volumeRate(rates);
  let detail = `货量太小，按最低一票 ${money(minimumCharge)} 收`;
  if (byVolume >= byWeight && byVolume >= minimumCharge) {
    detail = `按体积计费：${totalCbm} CBM × ${volumeRate(rates)} 元/CBM = ${money(byVolume)}`;
    if (totalKg > 0) detail += `（按重量只 ${money(byWeight)}，取大）`;
  } else if (byWeight >= minimumCharge) {
    detail = `按重量计费：${totalKg} kg × ${ratePerKg} 元/kg = ${money(byWeight)}`;
    if (totalCbm > 0) detail += `（按体积要 ${money(byVolume)}，取大）`;
  }
  return {
    kind: 'ltl',
    label: '零担拼车',
    ...costs(Math.max(minimumCharge, byWeight, byVolume), shipment),
    trucksNeeded: 0,
    detail,
  };
}

function costs(amount: number, { totalCbm, totalKg }: Shipment) {
  const cost = roundScaled(amount, 2);
  return {
    cost,
    costPerCbm: totalCbm === 0 ? 0 : roundScaled(cost / totalCbm, 2),
    costPerKg: totalKg === 0 ? 0 : roundScaled(cost / totalKg, 4),
  };
}

function volumeRate({ ratePerCbm, ratePerKg, volumeFactor = 300 }: FreightLtlRates): number {
  return ratePerCbm ?? ratePerKg * volumeFactor;
}

/** Advice with a number in it, or none. */
export function buildSuggestion(
  { totalCbm }: Pick<Shipment, 'totalCbm'>,
  { cost, label, trucksNeeded, truck }: TruckOption,
  partLoad: { option: InlandFreightOption; rates: FreightLtlRates } | null,
): string | undefined {
  if (!partLoad) return trucksNeeded === 1 ? fillUp(totalCbm, cost, truck) : undefined;
  const breakeven = roundScaled(cost / volumeRate(partLoad.rates), 2);
  const room = roundScaled(breakeven - totalCbm, 2);
  if (room <= 0) {
    return `现在这票货已经 ${totalCbm} CBM，超过零担与包车的临界点 ${breakeven} CBM，改包车更划算`;
  }
  // The weight has made the part load dearer than the truck: no volume tells when to change.
  if (partLoad.option.cost >= cost) return undefined;
  if (room <= truck.capacityCbm * 0.35) {
    const share = roundScaled((room / (totalCbm || 1)) * 100, 0);
    return `再加约 ${room} CBM（约 ${share}%），零担价就会超过${label}的 ${money(cost)} 元，那时候直接包车`;
  }
  return `零担比包车省 ${money(cost - partLoad.option.cost)} 元；要凑到包车更划算，得再多 ${room} CBM 以上`;
}

function fillUp(totalCbm: number, cost: number, { capacityCbm }: FreightTruck): string | undefined {
  const spare = roundScaled(capacityCbm - totalCbm, 2);
  if (totalCbm === 0 || spare < capacityCbm * 0.15) return undefined;
  const now = roundScaled(cost / totalCbm, 2);
  const full = roundScaled(cost / capacityCbm, 2);
  const saving = roundScaled(now - full, 2);
  if (saving <= 0) return undefined;
  return `这车还空 ${spare} CBM。装满的话每方成本从 ${now} 元降到 ${full} 元（省 ${saving} 元/CBM），可以问客户要不要凑单`;
}

function money(amount: number): string {
  return formatGrouped(roundScaled(amount, 2), 2, 0);
}
