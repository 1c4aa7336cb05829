import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { documentLanguages } from '../documents/document-types.ts';
import { text } from '../field-schemas.ts';
import { idSchema, repeatable } from '../ids.ts';
import { priceConfirmationSchema } from '../pricing/price-decision.ts';
import { landedQuoteRequestSchema } from '../pricing/quote-request.ts';
import { type QuotationDraftInput, quotationTermsSchema } from './quotation-draft.ts';

/** A quotation to be made of prices that the user confirmed one by one. What is left out follows the owner's defaults. */
export const quotationRequestSchema = z.strictObject({
  ...repeatable,
  conversationId: idSchema,
  /** The draft that it is made of, which will name the quotation. */
  draftId: idSchema.optional(),
  lines: z
    .array(
      z.strictObject({
        productId: idSchema,
        qty: z.int().min(1).max(1e9),
        /** Exactly what the confirmed price was worked out from. */
        calculation: landedQuoteRequestSchema,
        confirmation: priceConfirmationSchema,
      }),
    )
    .min(1)
    .max(100),
  currency: currencySchema.optional(),
  language: z.enum(documentLanguages).optional(),
  /** An empty one counts. */
  destination: text(200).optional(),
  showQuantityPrices: z.boolean().default(true),
  documentTerms: quotationTermsSchema.optional(),
});
export type QuotationRequest = z.infer<typeof quotationRequestSchema>;
export type QuotationLineRequest = QuotationRequest['lines'][number];

/** A document taken back to be priced again: a draft that nobody has saved yet, and what the owner should know of it. */
export interface ReopenedQuotation {
  input: QuotationDraftInput;
  notice: string;
}
