import { z } from 'zod';
import { idSchema } from '../ids.ts';

// What the page sends to bring over a chat that a phone exported.

/** The query of an upload, whose body is the file itself. */
export const exportedChatSchema = z.object({
  accountId: idSchema,
  dateOrder: z.enum(['dmy', 'mdy']).default('dmy'),
  timeZone: z.string().min(1).max(100).optional(),
});

/** Which participant is the user; null when the file holds none of their messages. */
export const importIdentitySchema = z.strictObject({
  previewId: idSchema,
  selfName: z.string().min(1).max(180).nullable(),
});

/** Without a target the import makes a conversation of its own. */
export const importMappingSchema = z.strictObject({
  previewId: idSchema,
  targetConversationId: idSchema.nullable(),
  duplicatePolicy: z.enum(['skip', 'keep']).optional(),
});

export const importCancelSchema = z.object({ previewId: idSchema });

export const importConfirmSchema = z.strictObject({
  accountId: idSchema,
  previewId: idSchema,
  /** The customer whom the user wrote to. A file has one, so it decides nothing. */
  outboundTo: z.string().max(180).optional(),
});
