import { z } from 'zod';
import { idSchema } from '../ids.ts';

/** What a model makes of one message, in three short Chinese lines that only the user sees. */
export interface MessageExplanation extends ExplanationLines {
  id: string;
  messageId: string;
  providerId: string;
  model: string;
  createdAt: string;
}

export interface ExplanationLines {
  /** What the message asks or says. */
  question: string;
  /** What it may imply. */
  subtext: string;
  /** What to watch out for. */
  caution: string;
}

export const explainMessageSchema = z.strictObject({
  providerId: idSchema.optional(),
  /** Asks the model anew instead of giving what it said before. */
  refresh: z.boolean().default(false),
});
