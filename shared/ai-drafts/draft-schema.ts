import { z } from 'zod';
import { idSchema } from '../ids.ts';
import { type DraftResult, type DraftTone, draftStages } from './draft.ts';

export const draftPreferenceSchema = z.strictObject({
  language: z.string().regex(/^(?:en|es|pt|fr|de|ru|ar|it|tr|ja|ko|vi|th|zh)(?:-CN)?$/),
  bilingual: z.boolean(),
});

export const generateDraftSchema = z.strictObject({
  providerId: idSchema.optional(),
  trigger: z.enum(['manual', 'automatic']).default('manual'),
});

export type GenerateDraft = z.infer<typeof generateDraftSchema>;

/** Both or none: the text is kept as knowledge under the id that the page drew for it. */
export const insertDraftSchema = z
  .strictObject({ text: z.string().trim().min(1).max(6000), captureId: idSchema })
  .partial()
  .refine(({ text, captureId }) => Boolean(text) === Boolean(captureId));

const line = z.string().trim().min(1).max(200);

const draft = <Tone extends DraftTone>(tone: Tone) =>
  z.strictObject({ tone: z.literal(tone), text: z.string().trim().min(1).max(3000), note: line });

export const draftResultSchema: z.ZodType<DraftResult> = z.strictObject({
  stage: z.enum(draftStages),
  stageReason: line,
  concern: line,
  missing: z.array(line).max(3),
  drafts: z.tuple([draft('steady'), draft('push')]),
  refs: z
    .array(
      z.strictObject({
        type: z.enum(['product', 'quote', 'knowledge']),
        label: z.string().trim().max(200),
        id: idSchema.optional(),
      }),
    )
    .max(6),
});
