import { z } from 'zod';
import { idSchema, instantSchema } from '../ids.ts';
import type { ConversationStage } from '../types.ts';
import { conversationStages } from './sales-stage.ts';

// What the page asks of the conversation list, and of a conversation's next step.

export const conversationViewSchema = z.enum(['active', 'archived', 'removed', 'all']).default('active');

/** The whole chat, or its end, which is there sooner. */
export const messagePartSchema = z.enum(['all', 'newest']).default('all');

export const conversationListChangeSchema = z.strictObject({
  action: z.enum(['hide', 'restore', 'archive', 'unarchive', 'unread']),
  /** As the user knew the chat that is to be removed from the list: with a newer message it stays. */
  lastInboundAt: z.string().nullable().optional(),
});
export type ConversationListAction = z.infer<typeof conversationListChangeSchema>['action'];

export const readMarksSchema = z.strictObject({ messageIds: z.array(idSchema).min(1).max(200) });

export const workflowPatchSchema = z
  .strictObject({
    stageOverride: z.enum(Object.keys(conversationStages) as ConversationStage[]).nullable(),
    nextAction: z.string().trim().max(1000),
    dueAt: instantSchema.nullable(),
    nextActionStatus: z.enum(['pending', 'completed']),
  })
  .partial()
  .refine((patch) => Object.keys(patch).length > 0, '请提供要修改的内容');
export type WorkflowPatch = z.infer<typeof workflowPatchSchema>;

/** What the user makes of a suggested step. */
export const followupPatchSchema = z.object({
  status: z.enum(['pending', 'completed', 'dismissed']),
  dueAt: instantSchema.optional(),
});
