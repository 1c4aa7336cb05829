import { readOnlyNote } from '../../../shared/conversations/read-only-chat.ts';
import type { CustomerFacts } from '../../../shared/crm/crm-customer.ts';
import type { OverviewDetail } from '../../../shared/crm/crm-overview.ts';
import { classifyCustomer } from '../../../shared/crm/crm-workflow.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { ContactNotes, CustomerRecords } from '../../db/crm/customer-records.ts';
import type { WorkflowRecord } from './crm-workflow-store.ts';

/** What all customers of an owner have in common. */
export interface OwnerContext {
  owner: string;
  accountNames: ReadonlyMap<string, string>;
  workflowOf: (id: string) => WorkflowRecord;
}

/** What everything that is worked out of some customers' records starts from. */
export interface OverviewContext extends OwnerContext {
  /** Without the events of conversations that only bring automatic notices. */
  facts: CustomerFacts;
  /** The same for who waits: what a customer wrote in a chat that can only be read is answered in another one. */
  toAnswer: CustomerFacts;
  conversations: readonly Conversation[];
  /** By the contact's id, the one changed last first. */
  contacts: ReadonlyMap<string, ContactNotes>;
  detail: (customerId: string) => OverviewDetail;
}

export function overviewContext(ofOwner: OwnerContext, records: CustomerRecords): OverviewContext {
  const { facts, conversations, notices } = records;
  const contacts = new Map(records.contacts.map((contact) => [contact.id, contact]));
  const noticesOf = Map.groupBy(notices, ({ conversationId }) => conversationId);
  const suppressed = new Set(
    conversations
      .filter((chat) => {
        const messages = noticesOf.get(chat.id) ?? [];
        const stage = manualStage(chat, contacts);
        return (
          classifyCustomer({ manual: ofOwner.workflowOf(chat.id).kind, stage, messages }).kind === 'system'
        );
      })
      .map(({ id }) => id),
  );
  const events = facts.events.filter(
    ({ conversationId }) => conversationId === null || !suppressed.has(conversationId),
  );
  return {
    ...ofOwner,
    facts: { ...facts, events },
    toAnswer: { ...facts, events: withoutAnswered(events, conversations) },
    conversations,
    contacts,
    detail: customerDetails(facts, conversations, ofOwner.accountNames, contacts),
  };
}

function withoutAnswered(
  events: CustomerFacts['events'],
  chats: readonly Conversation[],
): CustomerFacts['events'] {
  const closed = new Set<string | null>(chats.filter(readOnlyNote).map(({ id }) => id));
  if (closed.size === 0) return events;
  const contactOf = new Map<string | null, string>(chats.map(({ id, contactId }) => [id, contactId]));
  // The oldest come first.
  const answeredAt = new Map<string | undefined, string>();
  for (const { kind, conversationId, occurredAt } of events) {
    if (kind === 'message_out') answeredAt.set(contactOf.get(conversationId), occurredAt);
  }
  return events.filter(({ kind, conversationId, occurredAt }) => {
    if (kind !== 'message_in' || !closed.has(conversationId)) return true;
    return occurredAt > (answeredAt.get(contactOf.get(conversationId)) ?? '');
  });
}

/** The stage that a person set. */
export function manualStage(
  { contactId, stageOverride }: Conversation,
  contacts: OverviewContext['contacts'],
): string | null {
  return contacts.get(contactId)?.stage || stageOverride;
}

function customerDetails(
  { customers }: CustomerFacts,
  chats: readonly Conversation[],
  accountNames: OverviewContext['accountNames'],
  contacts: OverviewContext['contacts'],
): OverviewContext['detail'] {
  const byId = new Map(customers.map((customer) => [customer.id, customer]));
  const firstChats = new Map<string, Conversation>();
  for (const chat of chats) {
    const customerId = contacts.get(chat.contactId)?.customerId;
    if (customerId && !firstChats.has(customerId)) firstChats.set(customerId, chat);
  }
  return (id) => {
    const [customer, chat] = [byId.get(id), firstChats.get(id)];
    return {
      id,
      contactId: chat?.contactId ?? customer?.contactIds[0] ?? null,
      name: customer?.name || '待补号码',
      phone: customer?.phoneE164 || '—',
      accounts: (customer?.accountIds ?? []).map((account) => accountNames.get(account) || '账号').join('、'),
      accountId: chat?.accountId ?? customer?.accountIds[0] ?? '',
      conversationId: chat?.id ?? null,
      evidence: '',
      at: null,
      source: customer?.createdSource ?? null,
    };
  };
}
