import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { incoterms } from '../pricing/incoterm-fees.ts';
import { documentPayloadSchema, partySchema } from './document-payload.ts';
import { documentLanguages } from './document-types.ts';
import { defaultPaymentTermId, paymentTermText } from './payment-terms.ts';

// What an owner's new documents start with.

const fields = documentPayloadSchema.shape;

export const documentDefaultsSchema = z.strictObject({
  currency: currencySchema.default('USD'),
  incoterm: z.enum(incoterms).default('FOB'),
  language: z.enum(documentLanguages).default('en'),
  validityDays: z.int().min(1).max(365).default(15),
  seller: partySchema.default({ name: '', address: '', contact: '' }),
  payment: fields.payment.default(paymentTermText(defaultPaymentTermId, 'en')),
  shipment: fields.shipment.default(''),
  loadingPort: fields.loadingPort.default(''),
  destination: fields.destination.default(''),
  marks: fields.marks.default(''),
  bankName: fields.bankName.default(''),
  bankAccount: fields.bankAccount.default(''),
  swift: fields.swift.default(''),
  shippingTerms: fields.shippingTerms.default(''),
  dispute: fields.dispute.default(''),
  settlementInstructions: fields.settlementInstructions,
  countryOfOrigin: fields.countryOfOrigin,
  buyerReference: fields.buyerReference,
  leadTime: fields.leadTime,
});
export type DocumentSettings = z.infer<typeof documentDefaultsSchema>;

const someSettings = z.record(z.string(), z.unknown());

/** What is to change, and what the user saw there before. */
export const documentDefaultsPatchSchema = z.strictObject({ changes: someSettings, expected: someSettings });

/** Reads them as sent or stored. Payment that was never set is the usual term in the language of the documents. */
export function parseDocumentDefaults(value: unknown): DocumentSettings {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    return documentDefaultsSchema.parse(value);
  }
  // Older versions had one HS code for all goods. It stands on each line now.
  const { lineLevelHsCode: _, ...given } = value as Record<string, unknown>;
  const settings = documentDefaultsSchema.parse(given);
  if ('payment' in given) return settings;
  return { ...settings, payment: paymentTermText(defaultPaymentTermId, settings.language) };
}

export const defaultDocumentSettings = (): DocumentSettings =>
  documentDefaultsSchema.parse({} satisfies z.input<typeof documentDefaultsSchema>);
