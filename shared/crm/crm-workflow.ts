// What kind of contact the CRM takes somebody for, from the surest sign to the weakest.

export const customerKindLabels = {
  system: '系统通知',
  contact: '普通联系人',
  customer: '有效客户',
  opportunity: '销售商机',
  uncertain: '分类待确认',
} as const;

export type CustomerKind = keyof typeof customerKindLabels;

export interface CustomerClassification {
  kind: CustomerKind;
  /** A person's decision or business with the customer stands behind it, not words in the chat. */
  confirmed: boolean;
  reason: string;
}

/** An automatic message, behind which nobody stands. */
export const systemNotice =
  /verification code|one.time password|security code|do not share this code|验证码|校验码|系统通知/i;
const businessHint = /quotation|catalog|MOQ|\b(?:FOB|CIF)\b|产品|采购|报价|包装|交期/i;

export function classifyCustomer({
  manual,
  stage,
  businessFacts,
  messages,
}: {
  manual?: CustomerKind | null | undefined;
  /** The stage that a person set on the contact or the conversation. */
  stage?: string | null | undefined;
  /** A quotation was sent or a sale was won. */
  businessFacts?: boolean | undefined;
  messages: readonly { body: string }[];
}): CustomerClassification {
  if (manual) return { kind: manual, confirmed: true, reason: '人工确认分类' };
  if (stage) return { kind: 'opportunity', confirmed: true, reason: '已有人工销售阶段，保留原确认' };
  if (businessFacts) return { kind: 'customer', confirmed: true, reason: '已有人工业务记录' };
  const text = messages.map(({ body }) => body).join('\n');
  if (systemNotice.test(text)) {
    return { kind: 'system', confirmed: false, reason: '疑似验证码或系统通知，待人工确认；聊天保留' };
  }
  if (businessHint.test(text)) {
    return { kind: 'uncertain', confirmed: false, reason: '存在业务线索，尚未人工确认客户分类' };
  }
  return { kind: 'contact', confirmed: false, reason: '尚无已确认业务依据' };
}

/** What is known of a client task, or of a conversation's next step, beside its row. */
export interface TaskMetadata {
  /** A person set or confirmed it. */
  confirmed: boolean;
  owner: string;
  timeZone: string;
  source: string;
  createdAt: string;
  status: 'pending' | 'completed' | 'cancelled';
  /** The newest 100, oldest first. */
  changes: (TaskChange & { at: string })[];
  confirmedDueAt?: string | null | undefined;
  /** Counts the changes of the due time, so that a reminder of the new one is shown again. */
  dueVersion: number;
  /** No reminder before this time. */
  snoozeUntil?: string | undefined;
  notifiedVersion?: string | undefined;
  notifiedAt?: string | undefined;
}

export interface TaskChange {
  action: 'created' | 'updated' | 'rescheduled' | 'completed' | 'confirm' | 'cancel' | 'snooze' | 'notified';
  reason: string;
  beforeDue?: string | null | undefined;
  afterDue?: string | null | undefined;
}
