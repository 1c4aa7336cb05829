import { z } from 'zod';

export const traitFeedbackSchema = z.object({
  traitKey: z
    .string()
    .trim()
    .regex(/^[\w-]{1,100}$/),
  traitLabel: z.string().trim().min(1).max(180),
  verdict: z.enum(['confirmed', 'rejected']),
  /** The right value of a confirmed trait. */
  correctionText: z.string().trim().max(500).optional(),
});
