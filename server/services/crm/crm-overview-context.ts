import type { CustomerFacts } from '../../../shared/crm/crm-customer.ts';
import type { OverviewDetail } from '../../../shared/crm/crm-overview.ts';
import { classifyCustomer } from '../../../shared/crm/crm-workflow.ts';
import type { Conversation } from '../../../shared/types.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { conversations } from '../../db/conversations/conversations.ts';
import { customerFacts, type MessageWindow } from '../../db/crm/customer-facts.ts';
import { type ContactNotes, overviewRows } from '../../db/crm/overview-rows.ts';
import type { Database } from '../../db/engine/database.ts';
import type { CrmWorkflowStore, WorkflowRecord } from './crm-workflow-store.ts';

export interface OverviewNeeds {
  database: Database;
  workflow: CrmWorkflowStore;
}

/** Whose customers, and on which account; on all of them without one. */
export interface OverviewScope {
  owner: string;
  accountId: string | null;
}

/** What every reading of the overview starts from. It is loaded once for each request and passed on. */
export interface OverviewContext extends OverviewScope {
  /** Without the events of conversations that only bring automatic notices. */
  facts: CustomerFacts;
  conversations: Conversation[];
  accountNames: ReadonlyMap<string, string>;
  /** By the contact's id, the one changed last first. */
  contacts: ReadonlyMap<string, ContactNotes>;
  workflowOf: (id: string) => WorkflowRecord;
  detail: (customerId: string) => OverviewDetail;
}

export async function loadOverviewContext(
  { database, workflow }: OverviewNeeds,
  { owner, accountId }: OverviewScope,
  window: MessageWindow,
): Promise<OverviewContext> {
  const store = bindStores(database, customerFacts, conversations, overviewRows);
  // One after the other: messages that come in get their turn between them.
  const facts = await store.loadCustomerFacts(owner, accountId, window);
  const chats = await store.listConversations(accountId, owner, 'all');
  const accountNames = await store.readAccountNames(owner, accountId);
  const contacts = await store.readContactNotes(owner, accountId);
  const notices = await store.readRecentNotices(owner, accountId);
  const workflowOf = await workflow.ofOwner(owner);
  const noticesOf = Map.groupBy(notices, ({ conversationId }) => conversationId);
  const suppressed = new Set(
    chats
      .filter((chat) => {
        const messages = noticesOf.get(chat.id) ?? [];
        const stage = manualStage(chat, contacts);
        return classifyCustomer({ manual: workflowOf(chat.id).kind, stage, messages }).kind === 'system';
      })
      .map(({ id }) => id),
  );
  const events = facts.events.filter(
    ({ conversationId }) => conversationId === null || !suppressed.has(conversationId),
  );
  return {
    owner,
    accountId,
    facts: { ...facts, events },
    conversations: chats,
    accountNames,
    contacts,
    workflowOf,
    detail: customerDetails(facts, chats, accountNames, contacts),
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
