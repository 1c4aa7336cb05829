import { z } from 'zod';

/** When the owner wants to be reminded. */
export const reminderRulesSchema = z.strictObject({
  /** After so many hours without an answer to a customer; null: never. */
  responseHours: z.number().positive().max(720).nullable(),
  silenceDays: z.null().optional(),
  /** The least time between two reminders of the same overdue task. */
  cooldownHours: z.number().min(1).max(168).default(24),
});
export type ReminderRules = z.infer<typeof reminderRulesSchema>;

export const seenReminderSchema = z.strictObject({ id: z.string().max(120), version: z.string().max(80) });

export interface CrmReminder {
  id: string;
  type: 'unverified' | 'waiting_customer' | 'task_overdue' | 'task_due' | 'reply_timeout';
  taskId: string | null;
  conversationId: string | null;
  accountId: string;
  customer: string;
  owner: string;
  title: string;
  reason: string;
  source: string;
  dueAt: string | null;
  timeZone: string;
  /** Another one is another reminder, also where the id is the same. */
  version: string;
  status: 'pending' | 'completed' | 'cancelled';
  quoteId?: string;
  messageId?: string;
  /** Whether to announce it now. */
  notifiable: boolean;
  snoozeUntil?: string;
}
