import type { AnalyticsInput, CustomerEvent } from './analytics.ts';

/** One phone number, as one owner knows it from contacts of any account. */
export interface Customer {
  id: string;
  phoneE164: string;
  name: string;
  company: string;
  aliases: string[];
  firstSeenAt: string;
  lastSeenAt: string;
  createdSource: string;
  accountIds: string[];
  contactIds: string[];
}

/** Something to do for a customer, done or not. */
export interface CustomerTask {
  /** `taskId`, after "followup:" or "workflow:" for the two kinds that are no client task. */
  id: string;
  kind: 'client-task' | 'followup' | 'workflow';
  /** For the next step of a conversation the conversation's own id. */
  taskId: string;
  customerId: string | null;
  conversationId: string;
  text: string;
  done: boolean;
  dueAt: string | null;
}

/** All that is counted of an owner's customers. */
export interface CustomerFacts extends AnalyticsInput {
  customers: Customer[];
  events: CustomerEvent[];
  tasks: CustomerTask[];
}
