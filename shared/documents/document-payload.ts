import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { calendarDaySchema, requiredText, text } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';
import { incoterms } from '../pricing/incoterm-fees.ts';
import type { DocumentExchangeRate } from '../pricing/owner-quote.ts';
import { roundFixed } from '../rounding.ts';
import { documentLanguages } from './document-types.ts';
import { amountDecimals, unitPriceOf } from './price-format.ts';

// What a trade document prints. Costs, margins and decisions have no field here, so none can be printed or sent.

const money = z.number().min(0).max(1e12);
const count = z.int().min(0).max(1e9);
const quantity = z.int().min(1).max(1e9);

export const partySchema = z.strictObject({
  name: text(200),
  address: text(1000),
  contact: text(300),
});
export type DocumentParty = z.infer<typeof partySchema>;

export const isSameParty = (one: DocumentParty, other: DocumentParty): boolean =>
  one.name === other.name && one.address === other.address && one.contact === other.contact;

/** A price that the customer is offered from a quantity on. */
export const documentSaleTierSchema = z.strictObject({
  minQty: quantity,
  /** The last tier has no end. */
  maxQty: quantity.nullable(),
  unitPrice: z.number().positive().max(1e12),
});
export type DocumentSaleTier = z.infer<typeof documentSaleTierSchema>;

export const documentLineSchema = z.strictObject({
  /** Null for a line that was typed. */
  productId: idSchema.nullable(),
  model: text(120),
  name: requiredText(200),
  specifications: text(2000),
  quantity,
  unit: requiredText(40),
  incoterm: z.enum(incoterms).default('FOB'),
  unitPrice: money,
  subtotal: money,
  /** Units in a carton, then what one carton measures, weighs and takes up in cubic metres. */
  cartonQty: count,
  cartonSize: text(120),
  cartonWeight: money,
  cbm: money,
  unitsPer20GP: count,
  unitsPer40HQ: count,
  /** Of the whole line, in kilograms and cubic metres. */
  cartons: count,
  netWeight: money,
  grossWeight: money,
  totalCbm: money,
  /** The id of a stored product picture. */
  mainImage: z
    .string()
    .regex(/^([0-9a-f]{64})?$/)
    .default(''),
  quantityPrices: z.array(documentSaleTierSchema).max(4).default([]),
  lineLevelHsCode: text(40).default(''),
});
export type DocumentLine = z.infer<typeof documentLineSchema>;

export const documentExchangeSchema = z.strictObject({
  from: currencySchema,
  to: currencySchema,
  rate: z.number().positive().max(1e12),
  source: z.enum(['manual', 'api']),
  capturedAt: z.iso.datetime(),
}) satisfies z.ZodType<DocumentExchangeRate>;

export const documentPayloadSchema = z.strictObject({
  language: z.enum(documentLanguages),
  /** Of every price and amount. */
  currency: currencySchema,
  issueDate: calendarDaySchema,
  validUntil: calendarDaySchema,
  seller: partySchema,
  buyer: partySchema,
  lines: z.array(documentLineSchema).min(1).max(100),
  total: money,
  totalCartons: money,
  totalCbm: money,
  payment: text(2000),
  shipment: text(2000),
  loadingPort: text(200),
  destination: text(200),
  marks: text(2000),
  bankName: text(300),
  bankAccount: text(200),
  swift: text(100),
  shippingTerms: text(4000),
  dispute: text(4000),
  /** How the customer pays without the bank data above, such as by letter of credit. */
  settlementInstructions: text(2000).default(''),
  freightStatement: text(2000).default(''),
  showQuantityPrices: z.boolean().default(true),
  countryOfOrigin: text(120).default(''),
  buyerReference: text(200).default(''),
  leadTime: text(500).default(''),
  exchangeRate: documentExchangeSchema.exactOptional(),
});
export type DocumentPayload = z.infer<typeof documentPayloadSchema>;

/** The same fields, but it leaves out what it doesn't know instead of refusing it. */
const publicPayloadSchema = z.object({
  ...documentPayloadSchema.shape,
  seller: z.object(partySchema.shape),
  buyer: z.object(partySchema.shape),
  lines: z
    .array(
      z.object({
        ...documentLineSchema.shape,
        quantityPrices: z.array(z.object(documentSaleTierSchema.shape)).max(4).default([]),
      }),
    )
    .min(1)
    .max(100),
});

/** The only way out for a payload: all that is printed, sent, served or copied went through here. */
export function safeDocumentPayload(value: unknown): DocumentPayload {
  return publicPayloadSchema.parse(value);
}

/** The public payload with amounts and totals that follow from its lines. Their weights and volumes stay as given. */
export function normalizeDocument(value: unknown): DocumentPayload {
  const payload = safeDocumentPayload(value);
  const decimals = amountDecimals(payload.currency);
  const lines = payload.lines.map((line) => {
    const unitPrice = unitPriceOf(line.unitPrice);
    return { ...line, unitPrice, subtotal: roundFixed(unitPrice * line.quantity, decimals) };
  });
  const sum = (amount: (line: DocumentLine) => number) =>
    lines.reduce((total, line) => total + amount(line), 0);
  return documentPayloadSchema.parse({
    ...payload,
    lines,
    total: roundFixed(
      sum((line) => line.subtotal),
      decimals,
    ),
    totalCartons: sum((line) => line.cartons),
    totalCbm: roundFixed(
      sum((line) => line.totalCbm),
      4,
    ),
  });
}
