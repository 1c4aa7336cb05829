import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { calendarDaySchema, percent, requiredText, text } from '../field-schemas.ts';
import { repeatable } from '../ids.ts';
import {
  fitsTextColumn,
  hasNoPrice,
  hasPrice,
  httpUrlSchema,
  profitModeSchema,
} from '../settings/workbench-settings.ts';
import { productImageRefPattern } from './product-media.ts';

/** The fees of a product that can count for a unit, an order or a container. */
export const feeBasisKeys = [
  'packagingCost',
  'inlandFreight',
  'exportCustoms',
  'portCharges',
  'loadingCost',
  'freightCost',
  'destinationCharges',
  'lastMile',
  'unloadingCost',
  'bankFee',
] as const;

export const basisSchema = z.enum(['perUnit', 'perOrder', 'perContainer']);

const money = z.number().min(0).max(1e12);
const count = z.int().min(0).max(1e9);
const atLeastOne = count.min(1);
const addresses = z.array(httpUrlSchema).max(30).default([]);

const quantityTierSchema = z.strictObject({
  minQty: atLeastOne,
  /** Null: and more. */
  maxQty: atLeastOne.nullable(),
  basePrice: money,
});
export type QuantityTier = z.infer<typeof quantityTierSchema>;

/** What the user enters. All amounts are in `costCurrency`; what nobody entered is not 0 but null or empty. */
export const productInputSchema = z
  .strictObject({
    rebate_rate: percent(100).default(13),
    rebate_source: z.enum(['automatic', 'manual', 'missing']).default('manual'),
    default_origin: text(1000).default(''),
    profitMode: profitModeSchema.default('markup'),
    profitRate: percent(100).nullable().default(null),
    minProfitRate: percent(100).nullable().default(null),
    feeBasis: z.partialRecord(z.enum(feeBasisKeys), basisSchema).default({ bankFee: 'perOrder' }),
    category: text(120).default(''),
    unit: requiredText(40).default('件'),
    specs: z.record(requiredText(120), text(2000)).default({}),
    hsCode: text(40).default(''),
    origin: text(120).default(''),
    status: z.enum(['draft', 'active', 'archived']).default('draft'),
    exwPrice: money.nullable().default(null),
    packagingCost: money.default(0),
    inlandFreight: money.default(0),
    exportCustoms: money.default(0),
    portCharges: money.default(0),
    loadingCost: money.default(0),
    freightCost: money.default(0),
    insuranceRate: percent(100).default(0),
    destinationCharges: money.default(0),
    importDutyRate: percent(100).default(0),
    lastMile: money.default(0),
    unloadingCost: money.default(0),
    commissionRate: percent(99).default(0),
    bankFee: money.default(0),
    costCurrency: currencySchema.default('CNY'),
    /** What a unit costs by quantity, until sale tiers were generated: then these. */
    qtyTiers: z.array(quantityTierSchema).max(30).default([]),
    cartonQty: count.default(0),
    cartonSize: text(120).default(''),
    cartonWeight: money.default(0),
    cbm: money.default(0),
    unitsPer20GP: count.default(0),
    unitsPer40HQ: count.default(0),
    images: z
      .array(z.union([z.string().trim().regex(productImageRefPattern), httpUrlSchema]))
      .max(30)
      .default([]),
    videos: addresses,
    docs: addresses,
    model: text(120).min(1, '请填写型号'),
    name: text(200).min(1, '请填写品名'),
    specifications: text(5000),
    moq: text(120),
    /** The prices that customers may see, as written. */
    tierPrices: z
      .array(z.strictObject({ quantity: requiredText(120), unitPrice: requiredText(120) }))
      .max(30),
    fobPrice: text(120),
    fobValidUntil: z.union([z.literal(''), calendarDaySchema], '日期无效'),
    leadTime: text(500),
    packaging: text(2000),
    certifications: text(2000),
    sellingPoints: z.tuple([text(500), text(500), text(500)]),
    prohibited: z.array(requiredText(500)).max(100),
  })
  .refine(hasPrice, hasNoPrice)
  .refine(({ qtyTiers }) => tiersStandApart(qtyTiers), {
    path: ['qtyTiers'],
    message: '阶梯数量区间不能重叠，最大数量不能小于最小数量',
  })
  .refine((product) => fitsTextColumn(product), '产品资料过长，请缩短后再保存');

export type ProductInput = z.infer<typeof productInputSchema>;

export const newProductSchema = productInputSchema.safeExtend(repeatable);

export interface Product extends ProductInput {
  id: string;
  createdAt: string;
  updatedAt: string;
}

/** What stored products lack of it reads like this. It can't be saved: model and name are empty. */
export const emptyProduct: ProductInput = {
  ...productInputSchema.parse({
    model: '-',
    name: '-',
    specifications: '',
    moq: '',
    tierPrices: [],
    fobPrice: '',
    fobValidUntil: '',
    leadTime: '',
    packaging: '',
    certifications: '',
    sellingPoints: ['', '', ''],
    prohibited: [],
  } satisfies z.input<typeof productInputSchema>),
  model: '',
  name: '',
};

/** Gaps may be; only the last one may be open. */
function tiersStandApart(tiers: QuantityTier[]): boolean {
  const sorted = tiers.toSorted((a, b) => a.minQty - b.minQty);
  return sorted.every(({ minQty, maxQty }, index) => {
    const before = sorted[index - 1];
    const startsAfter = !before || (before.maxQty !== null && before.maxQty < minQty);
    return startsAfter && (maxQty === null || maxQty >= minQty);
  });
}
