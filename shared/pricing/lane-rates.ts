import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { calendarDaySchema } from '../field-schemas.ts';
import { repeatable } from '../ids.ts';
import { compareCodeUnits } from '../text.ts';
import { dayNumber } from './freight-validity.ts';
import { type ContainerType, containerTypes } from './ocean-input.ts';
import { PricingRefusal } from './pricing-refusal.ts';

// What a forwarder asks for a container, or for a revenue ton (RT) of a shared one, between two ports.

const port = z.string().trim().min(1, '请填写港口').max(120, '港口名称不能超过 120 个字符');

export const laneRateInputSchema = z
  .strictObject({
    originPort: port,
    destinationPort: port,
    containerType: z.enum(containerTypes, `柜型须为 ${containerTypes.join('、')}`),
    rate: z.number('请填写价格').min(0, '价格不能为负数').max(1e12, '价格过大'),
    currency: currencySchema,
    unit: z.enum(['container', 'RT']),
    validFrom: calendarDaySchema,
    /** The last day, included. */
    validUntil: calendarDaySchema,
  })
  .refine(({ validFrom, validUntil }) => validUntil >= validFrom, {
    path: ['validUntil'],
    message: '截止日期不能早于生效日期',
  })
  .refine(({ containerType, unit }) => unit === unitOf(containerType), {
    path: ['unit'],
    message: '拼箱单位须为 RT，整柜单位须为每柜',
  });
export type LaneRateInput = z.infer<typeof laneRateInputSchema>;

export const newLaneRateSchema = laneRateInputSchema.safeExtend(repeatable);
export const laneRateImportSchema = z.strictObject({
  rows: z.array(laneRateInputSchema).min(1).max(200),
  ...repeatable,
});

export interface LaneRate extends LaneRateInput {
  id: string;
  updatedBy: string;
  updatedAt: string;
}

export function unitOf(containerType: string): 'container' | 'RT' {
  return containerType === 'LCL' ? 'RT' : 'container';
}

export function laneRateStatus(lane: Pick<LaneRateInput, 'validFrom' | 'validUntil'>, today: string) {
  if (today < lane.validFrom) return '未生效';
  if (today > lane.validUntil) return '已过期';
  const daysLeft = (dayNumber(lane.validUntil) ?? 0) - (dayNumber(today) ?? 0);
  return daysLeft <= 7 ? '即将过期' : '有效';
}

/** Ports and addresses are the same when their keys are: neither case, blanks nor full-width letters count. */
export function portKey(place: string): string {
  return place.normalize('NFKC').trim().toLowerCase().replace(/\s+/g, ' ');
}

/**
 * The rate to use. Of those that are valid today it is the one that began last: a forwarder's new rate replaces the old one,
 * however long that was to hold. Without any it is the one that expired last. None is used before its time.
 */
export function matchLaneRate(
  lanes: LaneRate[],
  originPort: string,
  destinationPort: string,
  containerType: ContainerType,
  today: string,
): LaneRate | null {
  const origin = portKey(originPort);
  const destination = portKey(destinationPort);
  const [best] = lanes
    .filter(
      (lane) =>
        portKey(lane.originPort) === origin &&
        portKey(lane.destinationPort) === destination &&
        lane.containerType === containerType &&
        lane.validFrom <= today,
    )
    .toSorted((a, b) => compareCodeUnits(precedence(b, today), precedence(a, today)));
  return best ?? null;
}

/** The greatest text comes first. Days and times are of one length, and whatever is valid begins with a digit. */
function precedence({ id, validFrom, validUntil, updatedAt }: LaneRate, today: string): string {
  const isValid = validUntil >= today;
  return (isValid ? [validFrom, updatedAt, validUntil, id] : ['', validUntil, updatedAt, id]).join(' ');
}

/** What goes into a container at the very most. */
const containerRoom = { '20GP': { cbm: 33, kg: 28_000 }, '40HQ': { cbm: 76, kg: 28_000 } };

/** As far as volume and weight are known. A shared container takes whatever comes. */
export function containersNeeded(
  containerType: ContainerType,
  { totalCbm = 0, totalKg = 0 }: { totalCbm?: number | undefined; totalKg?: number | undefined },
): number {
  if (containerType === 'LCL') return 1;
  const { cbm, kg } = containerRoom[containerType];
  return Math.max(1, Math.ceil(totalCbm / cbm), Math.ceil(totalKg / kg));
}

/** In the currency of the lane. `rt` are the revenue tons that are paid for. */
export function laneCharge(
  { rate, containerType }: Pick<LaneRateInput, 'rate' | 'containerType'>,
  shipment: { containerCount: number; totalCbm?: number | undefined; totalKg?: number | undefined },
): { amount: number; rt: number | null } {
  if (containerType !== 'LCL') return { amount: rate * shipment.containerCount, rt: null };
  const { totalCbm, totalKg } = shipment;
  if (totalCbm === undefined || totalKg === undefined) {
    throw new PricingRefusal('LCL 请填写总体积与总重量，以核算 RT');
  }
  const rt = Math.max(totalCbm, totalKg / 1000);
  if (!(Number.isFinite(rt) && rt > 0)) throw new PricingRefusal('LCL 的计费 RT 必须大于 0');
  return { amount: rt * rate, rt };
}
