import { z } from 'zod';
import { requiredText } from '../field-schemas.ts';
import { type LandedQuoteRequest, landedQuoteRequestSchema } from '../pricing/quote-request.ts';

const money = z.number().min(0).max(1e12);

/** The customer asks for a discount. What may make up for it: other packaging, or more time for the supplier. */
export const negotiationInputSchema = z.strictObject({
  request: landedQuoteRequestSchema,
  /** As offered so far. */
  currentUnitPrice: z.number().gt(0),
  discountPercent: z.number().min(0).max(99.99),
  packaging: z.strictObject({ description: requiredText(500), perUnit: money }).exactOptional(),
  production: z.strictObject({ leadTime: requiredText(500), invoicedUnitPrice: money }).exactOptional(),
});
export type NegotiationInput = z.infer<typeof negotiationInputSchema>;

interface PlanName {
  kind: 'volume' | 'packaging' | 'leadTime' | 'commitment';
  name: string;
  detail: string;
}

/** A way to grant the discount and keep the margin, or why there is none. */
export type NegotiationPlan = PlanName &
  (
    | { available: false; reason: string }
    | {
        available: true;
        qty: number;
        unitPrice: number;
        /** After commission. */
        marginPercent: number;
        belowFloor: boolean;
        /** The request to go on with once the plan is taken. */
        calculation: LandedQuoteRequest;
        savingPerUnit: number;
      }
  );

export interface NegotiationPlans {
  offeredPrice: number;
  targetMargin: number;
  floorMargin: number;
  plans: NegotiationPlan[];
}
