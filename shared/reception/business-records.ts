import { z } from 'zod';
import { calendarDaySchema, percent, requiredText, text } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';
import { incoterms } from '../pricing/incoterm-fees.ts';

// What a person has entered for AI reception to tell customers: facts that are public, and commercial answers that were
// approved one by one.

const publicFactKinds = [
  'company',
  'business',
  'policy',
  'specification',
  'packaging',
  'moq',
  'certification',
  'price',
] as const;

const authorizationKinds = ['price', 'discount', 'leadTime', 'stock', 'certification', 'moq'] as const;

const unitWords = {
  piece: ['pc', 'pcs', 'piece', 'pieces', 'unit', 'units', '件', '个', '台'],
  set: ['set', 'sets', '套'],
  kg: ['kg', '公斤', '千克'],
  m: ['m', 'meter', 'meters', 'metre', 'metres', '米'],
  box: ['box', 'boxes', 'carton', 'cartons', '箱'],
};

export type ReceptionUnit = keyof typeof unitWords;

const receptionUnits = Object.keys(unitWords) as ReceptionUnit[];

/** The one name of a unit, however it is written; nothing for a unit that no approval can be about. */
export function canonicalReceptionUnit(unit: string): ReceptionUnit | undefined {
  const word = unit.trim().toLowerCase();
  return receptionUnits.find((name) => unitWords[name].includes(word));
}

/** More than can be priced in: a person may approve a price in any of them. */
export const approvedCurrencies =
  'USD EUR CNY GBP JPY AUD CAD HKD SGD CHF KRW RUB AED SAR BRL MXN INR THB VND MYR IDR ZAR NZD TRY PLN SEK NOK DKK'.split(
    ' ',
  );

const currency = z
  .string()
  .trim()
  .refine((code) => approvedCurrencies.includes(code), '暂不支持该币种，请交由人工确认');

/** Whether there is such a day is asked when the settings are saved, and again at each use. */
const businessDate = z
  .string()
  .trim()
  .regex(/^\d{4}-\d{2}-\d{2}$/, '日期须为 YYYY-MM-DD');

export function validBusinessDate(day: string): boolean {
  return calendarDaySchema.safeParse(day).success;
}

export const publicFactSchema = z.strictObject({
  id: idSchema,
  kind: z.enum(publicFactKinds),
  /** Null: about the company as a whole. */
  productId: idSchema.nullable().default(null),
  /** No model reads an internal one. */
  visibility: z.enum(['public', 'internal']).default('public'),
  content: requiredText(6000),
  source: requiredText(500),
  conditions: text(500).default(''),
  /** Both days count. */
  validFrom: businessDate,
  validUntil: businessDate,
});

export type PublicFact = z.infer<typeof publicFactSchema>;

const count = z.int().min(1);

export const authorizationSchema = z.strictObject({
  id: idSchema,
  kind: z.enum(authorizationKinds),
  productId: z.guid('请选择产品'),
  /** Null here and in the next field: it holds for all. */
  accountId: idSchema.nullable().default(null),
  conversationId: idSchema.nullable().default(null),
  quantityMin: count,
  quantityMax: count,
  unit: z.enum(receptionUnits),
  currency: currency.nullable().default(null),
  unitPrice: z.number().min(0).nullable().default(null),
  discountPercent: percent(100).nullable().default(null),
  leadDays: count.nullable().default(null),
  stockQuantity: z.int().min(0).nullable().default(null),
  certification: text(200).default(''),
  incoterm: z.enum(incoterms).nullable().default(null),
  /** The sent quotation that the price still has to agree with. */
  quoteNumber: text(120).default(''),
  source: requiredText(500),
  approvedBy: requiredText(120),
  approvedAt: z.iso.datetime(),
  validFrom: businessDate,
  validUntil: businessDate,
});

export type BusinessAuthorization = z.infer<typeof authorizationSchema>;

/** An approved answer that the model picked. The program writes the sentence. */
export const commercialSelectionSchema = z.strictObject({
  ruleId: idSchema,
  quantity: count.optional(),
});

export type CommercialSelection = z.infer<typeof commercialSelectionSchema>;
