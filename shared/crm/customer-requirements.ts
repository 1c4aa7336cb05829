import { z } from 'zod';
import { calendarDaySchema } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';
import { requirementFields } from './requirement-fields.ts';

const actionSchema = z.strictObject({
  requestId: idSchema,
  accountId: idSchema,
  conversationId: idSchema,
  /** 0 for the first action on a conversation. */
  expectedVersion: z.int().min(0),
  /** A person types a value, or proposes one from a message, which somebody then confirms or rejects. */
  action: z.enum(['manual', 'propose', 'confirm', 'reject']),
  field: z.enum(requirementFields),
  value: z.string().trim().min(1).max(2000).nullable().default(null),
  messageId: idSchema.optional(),
  candidateId: idSchema.optional(),
  replaceConfirmed: z.boolean().default(false),
  reason: z.string().trim().min(1).max(500).optional(),
});

export type RequirementAction = z.infer<typeof actionSchema>;

export const requirementActionSchema = actionSchema.superRefine((action, context) => {
  for (const message of brokenRules(action)) context.addIssue({ code: 'custom', message });
});

function brokenRules({ action, field, value, messageId, candidateId }: RequirementAction): string[] {
  const isDecision = action === 'confirm' || action === 'reject';
  const isWellAddressed = isDecision
    ? candidateId !== undefined && messageId === undefined && value === null
    : candidateId === undefined;
  const rules: [isKept: boolean, message: string][] = [
    [action !== 'propose' || (messageId !== undefined && value !== null), '候选须选择原消息并填写字段值'],
    [isWellAddressed, '确认或拒绝须指定候选，不接收其他值'],
    [action !== 'manual' || messageId === undefined, '手工确认不伪造消息来源，请使用消息候选'],
    [field !== 'currency' || value === null || /^[A-Z]{3}$/.test(value), '币种须为三位大写代码'],
    [
      field !== 'desiredDate' || value === null || calendarDaySchema.safeParse(value).success,
      '期望日期须为有效 YYYY-MM-DD',
    ],
  ];
  return rules.flatMap(([isKept, message]) => (isKept ? [] : [message]));
}

/**
 * The text that is stored with an action. A repeated request is known by it, in restored backups too, so the order
 * of its fields never changes.
 */
export function requirementRequestText(customerId: string, request: RequirementAction): string {
  const { requestId, accountId, conversationId, expectedVersion, action } = request;
  const { field, value, messageId, candidateId, replaceConfirmed, reason } = request;
  const target = { customerId, requestId, accountId, conversationId, expectedVersion, action };
  return JSON.stringify({ ...target, field, value, messageId, candidateId, replaceConfirmed, reason });
}
