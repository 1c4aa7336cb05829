import { z } from 'zod';
import { text } from '../field-schemas.ts';

// What an edit of a document does to its prices, for its owner alone.

/** What the user has to confirm before such an edit is saved. */
export const editConfirmationSchema = z.strictObject({
  priceConfirmed: z.boolean().optional(),
  belowFloorConfirmed: z.boolean().optional(),
  paymentCostConfirmed: z.boolean().optional(),
  /** Why the new terms of payment leave the prices as they are. */
  paymentCostReason: text(1000).optional(),
});
export type EditConfirmation = z.infer<typeof editConfirmationSchema>;

export interface ReviewedPrice {
  /** Of the line. */
  index: number;
  /** Its price or its term of delivery is another one. */
  changed: boolean;
  belowFloor: boolean;
  /** These three are null where an old document doesn't tell. */
  costPerUnit: number | null;
  floorPrice: number | null;
  suggestedPrice: number | null;
  quotedPrice: number;
}

export interface ReviewedPayment {
  before: string;
  after: string;
  /** By line: for how many days the prices pay for money that is tied up. */
  capitalDays: number[];
}

export interface PricingReviewSummary {
  changed: boolean;
  belowFloor: boolean;
  /** By line; none for a document that was not made of products. */
  rows: ReviewedPrice[];
  /** Null while the terms of payment are the same. */
  paymentReview: ReviewedPayment | null;
}
