import { z } from 'zod';
import { text } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';
import { documentPayloadSchema } from './document-payload.ts';
import { type ConvertedType, conversionSources } from './document-types.ts';
import { editConfirmationSchema } from './pricing-review.ts';

// What the page sends to make new documents out of stored ones, and to send them.

const type = z.enum(Object.keys(conversionSources) as [ConvertedType, ...ConvertedType[]]);
const confirmed = z.literal(true);

export const conversionPreviewSchema = z.object({ type });

export const conversionSchema = z.strictObject({
  type,
  payload: documentPayloadSchema.exactOptional(),
  confirmation: editConfirmationSchema.exactOptional(),
  /** Repeated with the same one it makes no second document. */
  requestId: idSchema.exactOptional(),
});

export const revisionSchema = z.strictObject({
  payload: documentPayloadSchema,
  confirmation: editConfirmationSchema.exactOptional(),
});

export const pricingReviewSchema = z.strictObject({ payload: documentPayloadSchema });

export const documentSendSchema = z.strictObject({ confirmed });
/** That a document whose send was never answered has not left. */
export const notSentSchema = z.strictObject({ confirmed, note: text(1000).min(10) });
