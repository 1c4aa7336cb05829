import { z } from 'zod';
import { idSchema, instantSchema, repeatable } from '../ids.ts';
import { manualKinds } from './analytics.ts';
import { type CustomerView, customerViews } from './crm-customer.ts';
import { activityMetrics, currentMetrics, overviewPeriods, workTabs } from './crm-overview.ts';

// What the page asks of customers.

export const contactPromotionSchema = z.strictObject({ contactId: idSchema });

export const newCustomerSchema = z.strictObject({
  accountId: idSchema,
  phone: z.string().max(100),
  name: z.string().trim().max(200).optional(),
});
export type NewCustomer = z.infer<typeof newCustomerSchema>;

/** A contact with the customer that left no trace in a chat. */
export const manualFollowupSchema = z.strictObject({
  customerId: idSchema,
  accountId: idSchema,
  conversationId: idSchema.nullable().default(null),
  kind: z.enum(manualKinds),
  result: z.string().trim().max(5000).nullable().default(null),
  occurredAt: instantSchema.optional(),
  ...repeatable,
});
export type ManualFollowup = z.infer<typeof manualFollowupSchema>;

export const analyticsQuerySchema = z
  .strictObject({
    period: z.enum(['day', 'week', 'month']).default('week'),
    start: instantSchema.optional(),
    end: instantSchema.optional(),
  })
  .refine(({ start, end }) => !start === !end, '请同时提供开始和结束时间');

/** Without an account the records of all count. */
export const overviewScopeSchema = z.strictObject({ accountId: idSchema.optional() });

/** "figures" leaves out who stands behind them. */
const figuresPart = { part: z.enum(['all', 'figures']).default('all') };

export const currentQuerySchema = overviewScopeSchema.extend({
  metric: z.enum(currentMetrics),
  ...figuresPart,
});
export const trendQuerySchema = overviewScopeSchema.extend(figuresPart);

/** Of one tab only its first rows; without a tab everything. */
export const workQuerySchema = overviewScopeSchema.extend({
  tab: z.enum(workTabs).optional(),
  first: z.coerce.number<number>().int().min(1).optional(),
});

/** How many customers there are in each stage, or who is in one. */
export const stagesQuerySchema = overviewScopeSchema.extend({ stage: z.string().max(100).optional() });

/** With a number only so many of the day's tasks, without those that were put aside on that day. */
export const todayQuerySchema = z.object({
  accountId: z.union([z.literal(''), idSchema]).optional(),
  first: z.coerce.number<number>().int().min(0).optional(),
  day: z.string().optional(),
  /** Ids with commas between them. */
  dismissed: z.string().optional(),
});

export const overviewRangeSchema = overviewScopeSchema.extend({
  period: z.enum(overviewPeriods).default('week'),
  start: instantSchema.optional(),
  end: instantSchema.optional(),
});
export type OverviewRangeQuery = z.infer<typeof overviewRangeSchema>;

export const activityQuerySchema = overviewRangeSchema.extend({
  metric: z.enum(activityMetrics),
  ...figuresPart,
});

export const customerListSchema = z.strictObject({
  q: z.string().max(200).default(''),
  accountId: idSchema.optional(),
  stage: z.string().max(100).optional(),
  view: z.enum(Object.keys(customerViews) as CustomerView[]).default('all'),
  sort: z.enum(['recent', 'due']).default('recent'),
  page: z.coerce.number<number>().int().min(1).default(1),
  pageSize: z.coerce.number<number>().int().min(1).max(100).default(30),
  start: instantSchema.optional(),
  end: instantSchema.optional(),
});
export type CustomerListQuery = z.infer<typeof customerListSchema>;

export const timelineQuerySchema = z.strictObject({ cursor: z.string().max(1000).optional() });
