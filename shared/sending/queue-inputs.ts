import { z } from 'zod';
import { idSchema } from '../ids.ts';

// What the owner decides about a message that the send queue holds.

export const queuedSendSchema = z.strictObject({
  id: z.string().max(200),
  action: z.enum(['retry', 'resend', 'mark-sent', 'dismiss']).default('retry'),
});
export type QueuedSendAction = z.infer<typeof queuedSendSchema>['action'];

/** For a message whose turn has not come. */
export const withdrawalSchema = z.strictObject({ accountId: idSchema, clientMessageId: z.string().max(100) });
