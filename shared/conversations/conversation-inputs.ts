import { z } from 'zod';
import { idSchema } from '../ids.ts';

// What the page asks of the conversation list.

export const conversationViewSchema = z.enum(['active', 'archived', 'removed', 'all']).default('active');

export const conversationListChangeSchema = z.strictObject({
  action: z.enum(['hide', 'restore', 'archive', 'unarchive', 'unread']),
});
export type ConversationListAction = z.infer<typeof conversationListChangeSchema>['action'];

export const readMarksSchema = z.strictObject({ messageIds: z.array(idSchema).min(1).max(200) });
