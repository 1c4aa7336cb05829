import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { documentPayloadSchema } from '../documents/document-payload.ts';
import { documentLanguages } from '../documents/document-types.ts';
import { requiredText, text } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';
import { deliveryPlaces } from '../pricing/delivery-places.ts';
import { pricingWorkbenchStateSchema } from './pricing-state.ts';

// What an owner is still working on. Customers never see it: a quotation made of it is checked and priced again.

const payload = documentPayloadSchema.shape;

/** What the document will say beside its lines. What is left out follows the owner's defaults. */
export const quotationTermsSchema = z.strictObject({
  seller: payload.seller.exactOptional(),
  buyer: payload.buyer.exactOptional(),
  /** The conversation whose customer the buyer was taken from. */
  buyerSourceConversationId: idSchema.exactOptional(),
  /** That customer, or another buyer whom the owner names. */
  buyerMode: z.enum(['contact', 'designated']).exactOptional(),
  payment: payload.payment.exactOptional(),
  shipment: payload.shipment.exactOptional(),
  loadingPort: payload.loadingPort.exactOptional(),
  marks: payload.marks.exactOptional(),
  bankName: payload.bankName.exactOptional(),
  bankAccount: payload.bankAccount.exactOptional(),
  swift: payload.swift.exactOptional(),
  shippingTerms: payload.shippingTerms.exactOptional(),
  dispute: payload.dispute.exactOptional(),
  countryOfOrigin: payload.countryOfOrigin.unwrap().exactOptional(),
  buyerReference: payload.buyerReference.unwrap().exactOptional(),
  leadTime: payload.leadTime.unwrap().exactOptional(),
  validUntil: payload.validUntil.exactOptional(),
  settlementInstructions: payload.settlementInstructions.unwrap().exactOptional(),
  /** A quotation whose promised rebates stand in these shipping terms and have to go. */
  rebateSourceDocumentId: idSchema.exactOptional(),
});
export type QuotationTerms = z.infer<typeof quotationTermsSchema>;

const place = text(200).exactOptional();

export const quotationDraftInputSchema = z.strictObject({
  title: requiredText(160),
  /** The chat with the customer whom it is for. */
  conversationId: idSchema.nullable(),
  currency: currencySchema,
  language: z.enum(documentLanguages),
  deliveryPlace: z.enum(deliveryPlaces),
  destination: text(200),
  documentTerms: quotationTermsSchema.exactOptional(),
  /** Whether the document prints what larger quantities cost. */
  showQuantityPrices: z.boolean().exactOptional(),
  /** What was typed for each place, so that changing the place loses none. */
  deliveryLocations: z
    .strictObject({ factory: place, domestic: place, originPort: place, destinationPort: place, door: place })
    .exactOptional(),
  /** The message that an address was taken from. */
  addressSource: z
    .strictObject({ messageId: idSchema, conversationId: idSchema, excerpt: z.string().max(1000) })
    .exactOptional(),
  lines: z
    .array(
      z.strictObject({
        productId: idSchema,
        qty: z.int().min(1).max(1e9),
        pricing: pricingWorkbenchStateSchema,
      }),
    )
    .max(100)
    .refine(
      (lines) => new Set(lines.map(({ productId }) => productId)).size === lines.length,
      '同一产品不能重复选择',
    ),
});
export type QuotationDraftInput = z.infer<typeof quotationDraftInputSchema>;

/** With the revision that the change began with. */
export const draftReplacementSchema = z.strictObject({
  draft: quotationDraftInputSchema,
  revision: z.int().positive(),
});

export interface QuotationDraft extends QuotationDraftInput {
  id: string;
  /** Rises with every save: whoever saves names the one that they had read. */
  revision: number;
  /** Of the last quotation that was made of it. Drafts of earlier versions don't say whether there is one. */
  quotationNumber?: string | null;
  /** What the draft was then: whatever was typed since is unfinished again. */
  quotedRevision?: number;
  createdAt: string;
  updatedAt: string;
}

/** Whether all of it stands in a quotation by now. */
export function isQuoted(draft: Pick<QuotationDraft, 'revision' | 'quotationNumber' | 'quotedRevision'>) {
  const { revision, quotationNumber, quotedRevision = revision } = draft;
  return Boolean(quotationNumber) && quotedRevision === revision;
}
