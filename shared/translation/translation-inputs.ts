import { z } from 'zod';
import { idSchema } from '../ids.ts';
import { languages } from './languages.ts';

const targetLanguageSchema = z.enum(languages.map(({ value }) => value));

/** Without a field, the owner's preference holds. */
export const messageTranslationSchema = z.object({
  targetLanguage: targetLanguageSchema.optional(),
  providerId: idSchema.optional(),
  /** A page asks by itself, not its user: what has just failed is left alone. */
  automatic: z.boolean().optional(),
});
export type MessageTranslationInput = z.infer<typeof messageTranslationSchema>;

/** A text that is still to be sent. */
export const draftTranslationSchema = z.object({
  text: z.string().trim().min(1).max(10_000),
  targetLanguage: targetLanguageSchema,
  providerId: idSchema.optional(),
});
export type DraftTranslationInput = z.infer<typeof draftTranslationSchema>;

export interface DraftTranslation {
  text: string;
  sourceLanguage: string;
  targetLanguage: string;
}

export const translationCorrectionSchema = z.strictObject({
  translatedText: z.string().trim().min(1, '译文不能为空').max(20_000, '译文不能超过 20000 字'),
});
