import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { text } from '../field-schemas.ts';

export const containerTypes = ['20GP', '40HQ', 'LCL'] as const;
export type ContainerType = (typeof containerTypes)[number];

/** The sea leg of a quotation: a lane to look up, or an amount that the user knows. */
export const oceanInputSchema = z.strictObject({
  originPort: text(120).default(''),
  destinationPort: text(120).default(''),
  containerType: z.enum(containerTypes).default('40HQ'),
  containerCount: z.int().min(1).max(10_000).default(1),
  useManual: z.boolean().exactOptional(),
  manualAmount: z.number().min(0).max(1e12).exactOptional(),
  currency: currencySchema.default('USD'),
  deliveryDestination: text(200).exactOptional(),
});
export type OceanInput = z.infer<typeof oceanInputSchema>;

/** Insured are goods and freight, and a tenth more. */
export function cifInsurance(fobCost: number, oceanCost: number, ratePercent: number): number {
  return ((fobCost + oceanCost) * 1.1 * ratePercent) / 100;
}
