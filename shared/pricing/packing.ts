import type { Product } from '../products/product.ts';
import { roundFixed, roundScaled } from '../rounding.ts';
import { PricingRefusal } from './pricing-refusal.ts';

// Cartons, volume and weight of what is ordered. A figure that the product doesn't tell is missing, never 0.

export type CartonData = Pick<Product, 'unit' | 'cartonQty' | 'cbm' | 'cartonWeight'>;

/** Of the units that are ordered: where these are cartons themselves, the owner has typed what is in one. */
export function unitsPerCarton({ unit, cartonQty }: Pick<CartonData, 'unit' | 'cartonQty'>): number {
  return cartonQty > 0 && /^\s*(?:纸?箱|ctn|carton)/i.test(unit) ? 1 : cartonQty;
}

export interface PackingRow {
  quantity: number;
  cartons: number | undefined;
  cartonQty: number | undefined;
  cbmPerCarton: number | undefined;
  kgPerCarton: number | undefined;
  /** The last carton is not full. */
  partialCarton: boolean;
  totalCbm: number | undefined;
  totalKg: number | undefined;
}

/** Without a product when that is gone. */
export function packingForQuantity(product: CartonData | null | undefined, quantity: number): PackingRow {
  const { cbm, cartonWeight } = product ?? {};
  const cartonQty = product ? unitsPerCarton(product) : undefined;
  const isPacked = cartonQty && Number.isInteger(quantity) && quantity > 0;
  const cartons = isPacked ? Math.ceil(quantity / cartonQty) : undefined;
  const total = (perCarton: number | undefined, decimals: number) =>
    cartons && perCarton ? roundFixed(cartons * perCarton, decimals) : undefined;
  return {
    quantity,
    cartons,
    cartonQty,
    cbmPerCarton: cbm,
    kgPerCarton: cartonWeight,
    partialCarton: isPacked ? quantity % cartonQty > 0 : false,
    totalCbm: total(cbm, 6),
    totalKg: total(cartonWeight, 4),
  };
}

/** A single line without its figures leaves those of the shipment unknown, rather than too small. */
export function shipmentPacking(lines: { product: CartonData | null | undefined; quantity: number }[]) {
  const rows = lines.map(({ product, quantity }) => packingForQuantity(product, quantity));
  const total = (key: 'totalCbm' | 'totalKg', decimals: number) => {
    const known = rows.flatMap((row) => row[key] ?? []);
    if (known.length === 0 || known.length < rows.length) return undefined;
    return roundFixed(
      known.reduce((sum, figure) => sum + figure, 0),
      decimals,
    );
  };
  return { rows, totalCbm: total('totalCbm', 6), totalKg: total('totalKg', 4) };
}

/** The kilograms that carriers count for a cubic metre. */
export const VOLUME_FACTORS = { 'ocean-lcl': 1000, air: 167, express: 200, 'road-ltl': 300 };

export function chargeableWeight(input: {
  pieces: number;
  unitWeightKg: number;
  unitVolumeCbm: number;
  mode: keyof typeof VOLUME_FACTORS;
  factorOverride?: number;
}) {
  const { pieces, unitWeightKg, unitVolumeCbm, mode, factorOverride } = input;
  const refuseIf = (wrong: boolean, message: string) => {
    if (wrong) throw new PricingRefusal(message);
  };
  refuseIf(!Number.isInteger(pieces) || pieces < 1, '件数必须是大于 0 的整数');
  refuseIf(!Number.isFinite(unitWeightKg), '单件重量必须是数字');
  refuseIf(!Number.isFinite(unitVolumeCbm), '单件体积必须是数字');
  refuseIf(unitWeightKg < 0, '单件重量不能为负数');
  refuseIf(unitVolumeCbm < 0, '单件体积不能为负数');
  refuseIf(unitWeightKg === 0 && unitVolumeCbm === 0, '单件重量与体积不能同时为 0');
  const factor = factorOverride ?? VOLUME_FACTORS[mode];
  refuseIf(!(Number.isFinite(factor) && factor > 0), '体积换算系数必须是正数');

  const totalWeightKg = roundScaled(pieces * unitWeightKg, 2);
  const totalVolumeCbm = roundScaled(pieces * unitVolumeCbm, 4);
  const volumeWeightKg = roundScaled(totalVolumeCbm * factor, 2);
  return {
    pieces,
    totalWeightKg,
    totalVolumeCbm,
    volumeWeightKg,
    chargeableKg: Math.max(volumeWeightKg, totalWeightKg),
    basis: volumeWeightKg > totalWeightKg ? ('volume' as const) : ('actual' as const),
    factor,
  };
}

export function describeChargeableWeight(result: ReturnType<typeof chargeableWeight>): string {
  const { basis, totalVolumeCbm, factor, volumeWeightKg, totalWeightKg } = result;
  return basis === 'volume'
    ? `按体积计费：${totalVolumeCbm} CBM × ${factor} kg/CBM = ${volumeWeightKg} kg，大于实重 ${totalWeightKg} kg`
    : `按实重计费：${totalWeightKg} kg，大于体积重 ${volumeWeightKg} kg`;
}
