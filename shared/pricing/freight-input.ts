import { z } from 'zod';
import { text } from '../field-schemas.ts';

/** A million tonnes: no order comes near it, and what is worked out may stay there. */
export const MOST_FREIGHT = 1e9;
export const freightAmountSchema = z.number().min(0).max(MOST_FREIGHT);

/** A shipment on its way inside the country. */
export const freightInputSchema = z.strictObject({
  origin: text(1000).default(''),
  destination: text(1000).default(''),
  /** A road distance that is known already wins over every lookup. */
  distanceKm: freightAmountSchema.gt(0).exactOptional(),
  totalCbm: freightAmountSchema.exactOptional(),
  totalKg: freightAmountSchema.exactOptional(),
  /** With others, a truck of its own, or the cheaper one. */
  mode: z.enum(['ltl', 'ftl', 'auto']).default('ltl'),
  truckModel: z.string().max(80).exactOptional(),
});
export type FreightInput = z.infer<typeof freightInputSchema>;
