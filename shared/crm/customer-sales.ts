import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { idSchema, instantSchema } from '../ids.ts';

/** What a customer said to a quotation. */
export const salesFeedbackLabels = {
  considering: '考虑中',
  accepted: '认可报价',
  price_high: '价格偏高',
  needs_revision: '需要调整',
  rejected: '拒绝报价',
  other: '其他反馈',
} as const;

/** How a deal ended, as a person noted it; "won" is no payment received. */
export const salesOutcomeLabels = { won: '人工确认成交', paused: '暂停', lost: '流失' } as const;

export type SalesFeedback = keyof typeof salesFeedbackLabels;
export type SalesOutcome = keyof typeof salesOutcomeLabels;

export const salesFeedbacks = Object.keys(salesFeedbackLabels) as SalesFeedback[];
export const salesOutcomes = Object.keys(salesOutcomeLabels) as SalesOutcome[];

/** Text from the field on the screen to the column, so that no binary number rounds it. */
export const salesAmountSchema = z
  .string()
  .regex(/^(?:0|[1-9]\d{0,11})(?:\.\d{1,2})?$/, '金额须为最多12位整数、2位小数的非负十进制字符串');

const valueFields = {
  feedback: z.enum(salesFeedbacks).nullable().default(null),
  outcome: z.enum(salesOutcomes).nullable().default(null),
  /** Null when unknown, never 0. */
  amount: salesAmountSchema.nullable().default(null),
  currency: currencySchema.nullable().default(null),
  note: z.string().trim().max(5000).nullable().default(null),
  /** Stored as given; the column holds 32 characters. */
  occurredAt: instantSchema.max(32),
};

export const salesValueSchema = z.strictObject(valueFields);

export const salesCreateSchema = z.strictObject({
  ...valueFields,
  requestId: idSchema,
  accountId: idSchema,
  conversationId: idSchema,
  quoteId: idSchema.nullable().default(null),
  kind: z.enum(['quote_feedback', 'outcome']),
});

export const salesRevisionSchema = z.strictObject({
  requestId: idSchema,
  expectedVersion: z.int().min(1),
  action: z.enum(['correct', 'retract']),
  reason: z.string().trim().min(1).max(1000),
  value: salesValueSchema.optional(),
});

export type SalesValue = z.infer<typeof salesValueSchema>;
export type SalesCreate = z.infer<typeof salesCreateSchema>;
export type SalesRevision = z.infer<typeof salesRevisionSchema>;

/**
 * The text that is stored with a new record or, with the record's id, with a revision. A repeated request is known by
 * it, in restored backups too, so the order of its fields never changes.
 */
export function salesRequestText(
  customerId: string,
  request: SalesCreate | (SalesRevision & { id: string }),
): string {
  if ('kind' in request) {
    const { requestId, accountId, conversationId, quoteId, kind } = request;
    const target = { requestId, accountId, conversationId, quoteId, kind };
    return JSON.stringify({ customerId, ...orderedValue(request), ...target });
  }
  const { id, requestId, expectedVersion, action, reason, value } = request;
  const revision = { customerId, id, requestId, expectedVersion, action, reason };
  return JSON.stringify(value ? { ...revision, value: orderedValue(value) } : revision);
}

function orderedValue({ feedback, outcome, amount, currency, note, occurredAt }: SalesValue): SalesValue {
  return { feedback, outcome, amount, currency, note, occurredAt };
}
