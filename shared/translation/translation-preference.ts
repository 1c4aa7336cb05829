import { z } from 'zod';
import { idSchema } from '../ids.ts';

/** The fields to change; a model service of null means the owner's default one. */
export const translationPreferencePatchSchema = z
  .object({
    autoTranslate: z.boolean(),
    targetLanguage: z.string().trim().min(2).max(20),
    providerId: idSchema.nullable(),
    crmAutoCreate: z.boolean(),
    showTranslationSource: z.boolean(),
  })
  .partial();
export type TranslationPreferencePatch = z.infer<typeof translationPreferencePatchSchema>;
