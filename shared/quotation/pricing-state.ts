import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { calendarDaySchema } from '../field-schemas.ts';
import { freightInputSchema } from '../pricing/freight-input.ts';
import { incoterms } from '../pricing/incoterm-fees.ts';
import { costProvenances } from '../pricing/landed-cost.ts';
import { oceanInputSchema } from '../pricing/ocean-input.ts';
import { landedQuoteRequestSchema } from '../pricing/quote-request.ts';

// What an owner entered to price one line of a quotation, kept with its draft. Amounts stay as they were typed: an
// empty one is not 0.

const typedAmount = z.string().max(40);
const { capitalDays, capitalRatePercent, concession } = landedQuoteRequestSchema.shape;

/** As it stood when the price was confirmed. It never reaches a customer's document. */
const costItemSchema = z.strictObject({
  key: z.string().max(80),
  label: z.string().max(300),
  perUnit: z.number(),
  source: z.enum(['input', 'template', 'estimate']),
  provenance: z.enum(costProvenances).exactOptional(),
  note: z.string().max(2000).exactOptional(),
  missing: z.boolean().exactOptional(),
  estimate: z.boolean().exactOptional(),
  rateUpdatedAt: calendarDaySchema.exactOptional(),
  expiredOn: calendarDaySchema.exactOptional(),
});

/** Of the product's costs: typed amounts are in it. Null: nobody can tell any more. */
const costCurrency = currencySchema.nullable().exactOptional();

/** Prices that are worked out for a line: what is suggested is the user's own margin, else the target. */
const priceLevels = ['suggested', 'floor', 'target', 'list'] as const;
export type PriceLevel = (typeof priceLevels)[number];

export const pricingWorkbenchStateSchema = z.strictObject({
  freight: freightInputSchema,
  /** Whether volume and weight follow from the packing or were typed. */
  freightTotalsMode: z.enum(['automatic', 'manual']).exactOptional(),
  capitalDays: capitalDays.unwrap(),
  capitalRatePercent: capitalRatePercent.unwrap(),
  customMargin: typedAmount,
  /** Instead of the fee templates, for this quotation alone. */
  overrides: z.strictObject({
    inlandPerOrder: typedAmount.exactOptional(),
    customsPerOrder: typedAmount.exactOptional(),
    portChargesPerOrder: typedAmount.exactOptional(),
    freightPerUnit: typedAmount.exactOptional(),
    insuranceRatePercent: typedAmount.exactOptional(),
  }),
  quotedPrice: typedAmount,
  /** Which of them the quoted price is, to follow what it rests on. Without it the price is the user's own. */
  priceLevel: z.enum(priceLevels).exactOptional(),
  discountPercent: typedAmount,
  concession,
  ocean: oceanInputSchema.exactOptional(),
  incoterm: z.enum(incoterms).exactOptional(),
  destinationPerOrder: typedAmount.exactOptional(),
  lastMilePerOrder: typedAmount.exactOptional(),
  dutyRatePercent: typedAmount.exactOptional(),
  costItems: z.array(costItemSchema).max(50).exactOptional(),
  /** What the typed values were typed for. */
  typedFor: z
    .union([
      z.strictObject({
        /** By the name of the value: it may count for the way back. */
        each: z.record(z.string(), z.record(z.string(), z.string())),
        costCurrency,
      }),
      // All of them for the same: a document that is priced again, and drafts of earlier versions, of which some have none.
      z.strictObject({
        qty: z.int().min(0),
        /** Units of the whole shipment. Null: nobody can tell any more. */
        shipmentQty: z.int().min(0).nullable(),
        costCurrency,
      }),
    ])
    .exactOptional(),
});
export type PricingWorkbenchState = z.infer<typeof pricingWorkbenchStateSchema>;

export function emptyPricingWorkbenchState(destination = ''): PricingWorkbenchState {
  return {
    freight: { origin: '', destination, mode: 'ltl' },
    capitalDays: 0,
    capitalRatePercent: 6,
    customMargin: '',
    overrides: {},
    quotedPrice: '',
    discountPercent: '',
  };
}
