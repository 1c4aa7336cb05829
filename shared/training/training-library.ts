import { z } from 'zod';
import { requiredText, text } from '../field-schemas.ts';

const trainingLibraryKinds = ['qa', 'snippet', 'policy', 'forbidden'] as const;
export const trainingLibraryKindSchema = z.enum(trainingLibraryKinds);
export type TrainingLibraryKind = (typeof trainingLibraryKinds)[number];

/** What automatic replies may use, as its owner or the team's CRM writes it down. */
export const trainingLibraryInputSchema = z
  .object({
    accountId: z.string().trim().min(1).nullable().optional(),
    kbId: text(191).optional(),
    kind: trainingLibraryKindSchema,
    question: text(2000).optional(),
    answer: requiredText(8000),
    tags: z.array(requiredText(60)).max(20).optional(),
    languages: z.array(requiredText(16)).max(10).optional(),
    priority: z.int().min(0).max(1000).optional(),
    enabled: z.boolean().optional(),
    sourceTitle: text(255).optional(),
    sourceAnchor: text(64).optional(),
    sourceNote: text(512).optional(),
  })
  .refine(({ kind, question }) => kind !== 'qa' || question, {
    path: ['question'],
    message: '问答对必须填写客户问法',
  });

export type TrainingLibraryInput = z.infer<typeof trainingLibraryInputSchema>;
