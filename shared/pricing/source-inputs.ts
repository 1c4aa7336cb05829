import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { requiredText, text } from '../field-schemas.ts';
import { freightInputSchema } from './freight-input.ts';
import { sourceKeysSchema } from './freight-settings.ts';

// What the page asks of the services that know distances, tariffs and exchange rates.

export const hsCodeSchema = z
  .string()
  .trim()
  .regex(/^\d{8,10}$/);

/** Half an emoji can be in no address. */
const place = requiredText(1000).refine((value) => value.isWellFormed());

export const freightCalibrationSchema = z.strictObject({
  freight: freightInputSchema,
  actual: z.number().gt(0).max(1e9),
});

export const routeQuestionSchema = z.strictObject({
  origin: text(1000),
  destination: text(1000),
  refresh: z.boolean().optional(),
});

export const savedRouteSchema = z.strictObject({
  origin: place,
  destination: place,
  distanceKm: z.number().gt(0).max(1e6),
});

export const sourceTestSchema = z.strictObject({
  kind: z.enum(['amap', 'hsciq']),
  keys: sourceKeysSchema.optional(),
});

export const hsSearchSchema = z.strictObject({ query: place });

export const hsVerificationSchema = z.strictObject({
  code: hsCodeSchema,
  candidateRate: z.number().min(0).max(100).nullish(),
});

export const rebateLookupSchema = z.strictObject({ query: place, code: hsCodeSchema.optional() });

/** One `base` is worth `rate` of `quote`; null gives the fetched rate its place again. */
export const exchangeRateOverrideSchema = z.strictObject({
  base: currencySchema.default('USD'),
  quote: currencySchema,
  rate: z.number().min(1e-12).max(1e12).nullable(),
});
