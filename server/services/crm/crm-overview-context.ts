import type { CustomerFacts, CustomerWaiting } from '../../../shared/crm/crm-customer.ts';
import type { OverviewDetail } from '../../../shared/crm/crm-overview.ts';
import { classifyCustomer } from '../../../shared/crm/crm-workflow.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { ContactNotes, CustomerRecords } from '../../db/crm/customer-records.ts';
import type { WorkflowRecord } from './crm-workflow-store.ts';
import { waitingChats } from './last-words.ts';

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
  /** Where somebody waits for an answer, the latest first. */
  waiting: readonly CustomerWaiting[];
  conversations: readonly Conversation[];
  /** The conversations where a quotation was sent, or a person noted how the sale goes. */
  withBusiness: ReadonlySet<string | null>;
  /** By the contact's id, the one changed last first. */
  contacts: ReadonlyMap<string, ContactNotes>;
  detail: (customerId: string) => OverviewDetail;
}

export function overviewContext(ofOwner: OwnerContext, records: CustomerRecords): OverviewContext {
  const { facts, conversations, notices, sales } = records;
  const contacts = new Map(records.contacts.map((contact) => [contact.id, contact]));
  const noticesOf = Map.groupBy(notices, ({ conversationId }) => conversationId);
  const withBusiness = new Set([
    ...facts.events.filter(({ kind }) => kind === 'quote_sent').map(({ conversationId }) => conversationId),
    ...sales
      .filter(({ current }) => current.action !== 'retract')
      .map(({ conversationId }) => conversationId),
  ]);
  const suppressed = new Set<string | null>(
    conversations
      .filter((chat) => {
        const { kind } = classifyCustomer({
          manual: ofOwner.workflowOf(chat.id).kind,
          stage: manualStage(chat, contacts),
          businessFacts: withBusiness.has(chat.id),
          messages: noticesOf.get(chat.id) ?? [],
        });
        return kind === 'system';
      })
      .map(({ id }) => id),
  );
  const isTold = ({ conversationId }: { conversationId: string | null }) => !suppressed.has(conversationId);
  return {
    ...ofOwner,
    facts: { ...facts, events: facts.events.filter(isTold) },
    waiting: waitingChats({ ...ofOwner, contacts }, records).filter(isTold),
    conversations,
    withBusiness,
    contacts,
    detail: customerDetails(facts, conversations, ofOwner.accountNames, contacts),
  };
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
    const id = contacts.get(chat.contactId)?.customerId ?? chat.contactId;
    if (!firstChats.has(id)) firstChats.set(id, chat);
  }
  return (id) => {
    const [customer, chat] = [byId.get(id), firstChats.get(id)];
    return {
      id,
      contactId: chat?.contactId ?? customer?.contactIds[0] ?? null,
      name: customer?.name || chat?.contactName || '待补号码',
      phone: customer?.phoneE164 || '—',
      accounts: (customer?.accountIds ?? (chat ? [chat.accountId] : []))
        .map((account) => accountNames.get(account) || '账号')
        .join('、'),
      accountId: chat?.accountId ?? customer?.accountIds[0] ?? '',
      conversationId: chat?.id ?? null,
      evidence: '',
      at: null,
      source: customer?.createdSource ?? null,
    };
  };
}
