import { z } from 'zod';
import { idSchema } from '../ids.ts';

/** Without a chat it is about all of them. */
export const receptionQuerySchema = z.object({ conversationId: idSchema.optional() });

// What a person decides about AI reception in one conversation.

export const receptionPauseSchema = z.strictObject({ paused: z.boolean() });

/** The words that the person has read: the server may have newer ones by now. */
export const receptionApprovalSchema = z.object({ reply: z.string().optional() }).default({});
