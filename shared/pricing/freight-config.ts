import { z } from 'zod';
import { calendarDaySchema, requiredText, text } from '../field-schemas.ts';
import { freightAmountSchema as amount } from './freight-input.ts';
import { freightRateValidity } from './freight-validity.ts';

// What an owner pays for transport inside the country, in yuan. No rate is built in: what is not filled in is missing.

const rate = amount.gt(0);

const truckRateSchema = z.strictObject({
  model: requiredText(80),
  baseFee: amount,
  ratePerKm: rate,
  capacityCbm: rate,
  capacityKg: rate,
});
export type TruckRate = z.infer<typeof truckRateSchema>;

const ltlTierSchema = z.strictObject({
  /** Null: and beyond. */
  maxKm: rate.nullable(),
  ratePerCbm: rate,
  ratePerKg: rate,
  minCharge: amount,
});
export type LtlTier = z.infer<typeof ltlTierSchema>;

const ltlBands = [
  { maxKm: 300, name: '≤300km' },
  { maxKm: 800, name: '≤800km' },
  { maxKm: null, name: '>800km' },
];

export const freightConfigSchema = z.strictObject({
  trucks: z.array(truckRateSchema).max(30),
  ltl: z
    .array(ltlTierSchema)
    .length(ltlBands.length)
    .refine(
      (tiers) => tiers.every(({ maxKm }, index) => maxKm === ltlBands[index]?.maxKm),
      '零担须覆盖 ≤300km / ≤800km / >800km',
    ),
  note: text(1000).exactOptional(),
  /** The day on which the forwarder confirmed these rates. */
  updatedAt: calendarDaySchema.exactOptional(),
});
export type FreightConfig = z.infer<typeof freightConfigSchema>;

type Unfilled<Row> = { [Field in keyof Row]: Row[Field] extends string ? string : Row[Field] | null };

/** As it stands in the form: a number that nobody has filled in is null. */
export interface FreightDraft {
  trucks: Unfilled<TruckRate>[];
  ltl: Unfilled<LtlTier>[];
  note?: string;
  updatedAt?: string;
}

export function emptyFreightDraft(): FreightDraft {
  const truck = { baseFee: null, ratePerKm: null, capacityCbm: null, capacityKg: null };
  return {
    trucks: ['4.2m', '6.8m', '9.6m', '13m'].map((model) => ({ model, ...truck })),
    ltl: ltlBands.map(({ maxKm }) => ({ maxKm, ratePerCbm: null, ratePerKg: null, minCharge: null })),
  };
}

/** What is usual. It makes hints and warnings, never a price. */
export const REFERENCE_RANGES = {
  truckPerKm: { min: 3.5, max: 9, hint: '4.2 米约 4–5 元/公里，9.6 米约 7–9 元/公里' },
  ltlPerCbm: { min: 40, max: 140, hint: '短途偏高、长途偏低；低于 40 或高于 140 建议核对' },
};

interface FreightCheck {
  /** Whether a price can be worked out. */
  ready: boolean;
  missing: string[];
  warnings: string[];
}

export function validateFreightConfig(config: FreightDraft | null | undefined, today: string): FreightCheck {
  const { trucks = [], ltl = [], updatedAt } = config ?? {};
  const missing = trucks.flatMap((truck) => [
    ...(isFilled(truck.ratePerKm, true) ? [] : [`${truck.model} 的每公里单价`]),
    ...(isFilled(truck.baseFee) ? [] : [`${truck.model} 的起步价`]),
  ]);
  if (trucks.length === 0) missing.push('整车运价（至少一种车型的起步价与每公里单价）');
  if (ltl.length === 0) missing.push('零担运价（按公里分段的元/CBM 与最低一票）');

  const warnings: string[] = [];
  const { truckPerKm, ltlPerCbm } = REFERENCE_RANGES;
  for (const { model, ratePerKm } of trucks) {
    if (ratePerKm !== null && ratePerKm > truckPerKm.max * 1.5) {
      warnings.push(`${model} 每公里 ${ratePerKm} 元，明显高于常见区间，请核对`);
    }
  }
  for (const { ratePerCbm } of ltl) {
    if (ratePerCbm === null) continue;
    if (ratePerCbm > ltlPerCbm.max * 1.5) warnings.push(`零担 ${ratePerCbm} 元/CBM 偏高，请核对`);
    if (ratePerCbm > 0 && ratePerCbm < ltlPerCbm.min / 2) {
      warnings.push(`零担 ${ratePerCbm} 元/CBM 偏低，可能漏算附加费`);
    }
  }
  // From their last day on, a day before prices count them as expired.
  const { expiredOn } = freightRateValidity(updatedAt, today);
  if (expiredOn && today >= expiredOn) {
    warnings.push('运价已超过 180 天未更新，建议向货代复核');
  }
  return { ready: missing.length === 0, missing, warnings };
}

const truckFields = [
  ['baseFee', '起步价', false],
  ['ratePerKm', '每公里单价', true],
  ['capacityKg', '载重', true],
  ['capacityCbm', '容积', true],
] as const;
const ltlFields = [
  ['ratePerCbm', '元/CBM', true],
  ['ratePerKg', '元/kg', true],
  ['minCharge', '最低一票', false],
] as const;

/** Checks the form. Rows of trucks that hold no number yet are left out. */
export function checkFreightDraft(
  draft: FreightDraft,
  today: string,
): FreightCheck & { config: FreightConfig | null } {
  const trucks = draft.trucks.filter((truck) => truckFields.some(([field]) => truck[field] !== null));
  const used = { ...draft, trucks };
  const { ready, missing, warnings } = validateFreightConfig(used, today);
  for (const truck of trucks) {
    if (!truck.model.trim()) missing.push('车型名称');
    for (const [field, label, aboveZero] of truckFields) {
      if (!isFilled(truck[field], aboveZero)) missing.push(`${truck.model} 的${label}`);
    }
  }
  for (const [index, tier] of draft.ltl.entries()) {
    for (const [field, label, aboveZero] of ltlFields) {
      if (!isFilled(tier[field], aboveZero)) missing.push(`${ltlBands[index]?.name} 的${label}`);
    }
  }
  if (draft.updatedAt !== undefined && !calendarDaySchema.safeParse(draft.updatedAt).success) {
    missing.push('运价确认日期');
  }
  const config = freightConfigSchema.safeParse(used).data ?? null;
  return {
    ready: ready && missing.length === 0 && config !== null,
    missing: [...new Set(missing)],
    warnings,
    config,
  };
}

function isFilled(value: number | null, aboveZero = false): boolean {
  return value !== null && Number.isFinite(value) && (aboveZero ? value > 0 : value >= 0);
}
