import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { requiredText, text } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';
import type { productInputSchema } from '../products/product.ts';
import { quoteRequestSchema } from './basic-quote.ts';
import { deliveryPlaces } from './delivery-places.ts';
import { freightInputSchema } from './freight-input.ts';
import { oceanInputSchema } from './ocean-input.ts';

const money = z.number().min(0).max(1e12);
const percent = z.number().min(0).max(100);
const margin = z.number().min(0).max(99.99);

/** What the seller gives way in, in this negotiation. */
const concessionSchema = z
  .strictObject({
    packagingPerUnit: money.exactOptional(),
    packagingDescription: text(500).exactOptional(),
    exwUnitPrice: money.exactOptional(),
    leadTime: text(500).exactOptional(),
    /** The quantity of a year that earns the rebate. */
    annualQty: z.int().min(1).max(1e9).exactOptional(),
    rebatePercent: margin.exactOptional(),
    /** The rebate as it is promised in writing. */
    customerRebate: z
      .strictObject({
        confirmed: z.literal(true),
        period: requiredText(500),
        basis: requiredText(500),
        settlement: requiredText(500),
      })
      .exactOptional(),
  })
  .refine(
    ({ customerRebate, annualQty, rebatePercent }) => !customerRebate || (annualQty && rebatePercent),
    '对外返点需填写累计数量门槛和大于 0 的返点比例',
  );

export const landedQuoteRequestSchema = quoteRequestSchema.extend({
  deliveryPlace: z.enum(deliveryPlaces).exactOptional(),
  /** How long the money is tied up, and what it costs in a year. */
  capitalDays: z.number().min(0).max(3650).default(0),
  capitalRatePercent: percent.default(6),
  customMargin: margin.exactOptional(),
  /** Units of the whole shipment, other lines included. */
  shipmentQty: z.int().min(1).max(1e12).exactOptional(),
  /** Whether volume and weight in `freight` follow from the packing. Without it somebody typed them. */
  freightTotalsMode: z.enum(['automatic', 'manual']).exactOptional(),
  /**
   * Of the product's costs when the amounts below were typed: they are bare numbers. Null: nobody can tell any more.
   * Without it they are in whatever the product costs today.
   */
  costCurrency: currencySchema.nullable().exactOptional(),
  inlandPerOrder: money.exactOptional(),
  customsPerOrder: money.exactOptional(),
  portChargesPerOrder: money.exactOptional(),
  freightPerUnit: money.exactOptional(),
  insuranceRatePercent: percent.exactOptional(),
  freight: freightInputSchema.exactOptional(),
  ocean: oceanInputSchema.exactOptional(),
  destinationPerOrder: money.exactOptional(),
  lastMilePerOrder: money.exactOptional(),
  dutyRatePercent: percent.exactOptional(),
  concession: concessionSchema.exactOptional(),
});

/** For a product as it stands in a form. With the id of a saved one its cost tiers count. */
export const quotePreviewSchema = z.strictObject({
  /** Checked once what only the server writes is taken out of it. */
  product: z.custom<z.input<typeof productInputSchema>>(),
  productId: idSchema.optional(),
  request: landedQuoteRequestSchema,
});

/** As it is sent: without its defaults. */
export type LandedQuoteInput = z.input<typeof landedQuoteRequestSchema>;
export type LandedQuoteRequest = z.infer<typeof landedQuoteRequestSchema>;
