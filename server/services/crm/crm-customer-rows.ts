/*
 * Joins what is known of each customer into one row for the list: names, chats, sales stage,
 * message times and open work. The work list and the overview context are first indexed by
 * customer, contact or conversation owner, and each row then only looks up its part. Rows come in
 * the order of the customers in the facts. A customer without a stage, message or task still gets
 * a row, filled with defaults.
 */
import { isAddressOf, isHiddenAddress } from '../../../shared/contacts/chat-address.ts';
import { conversationInteraction } from '../../../shared/conversations/conversation-workflow.ts';
import { resolveSalesStage } from '../../../shared/conversations/sales-stage.ts';
import { customerAnalytics, shanghaiPeriod } from '../../../shared/crm/analytics.ts';
import type { Customer, CustomerRow } from '../../../shared/crm/crm-customer.ts';
import type { CrmWorkList, StagedCustomer } from '../../../shared/crm/crm-overview.ts';
import type { OverviewContext } from './crm-overview-context.ts';
import { groupByStage } from './crm-stage-groups.ts';
import { type CustomerWork, workOf } from './crm-work-list.ts';
import type { OpenCustomer } from './customer-books.ts';

/** Each of them as the list shows them. */
export const rowsOf = (customer: OpenCustomer): CustomerRow[] =>
  customer.recall('rows', () => customerRows(customer.context, workOf(customer), customer.now));

function customerRows(context: OverviewContext, work: CustomerWork, now: number): CustomerRow[] {
  const { facts, waiting, contacts, accountNames } = context;
  const staged = stagesOf(groupByStage(work.staged, []));
  const workOf = Map.groupBy(work.rows, ({ customerId }) => customerId);
  // Chats are indexed by contact, not by customer, so a row reaches them through its contactIds.
  const chatsOf = Map.groupBy(context.conversations, ({ contactId }) => contactId);
  const analytics = customerAnalytics(facts, shanghaiPeriod('week', now), now);
  const contacted = new Set(analytics.detailIds.followedCustomers);
  const waitingOf = Map.groupBy(waiting, ({ customerId }) => customerId);
  const times = messageTimes(context, now);

  const rowOf = (customer: Customer): CustomerRow => {
    const { id, phoneE164, company, accountIds, contactIds, firstSeenAt } = customer;
    // The first contact with an alias that is not blank gives the name; unknown contacts are
    // skipped.
    const name =
      contactIds.map((contact) => contacts.get(contact)?.alias.trim()).find(Boolean) ?? customer.name;
    // The customer's own name joins the aliases, and the name on display leaves them. If Ann Lee
    // has the contact alias Ann, the row is called Ann and keeps Ann Lee as an alias.
    const aliases = new Set([...customer.aliases, customer.name]);
    aliases.delete(name);
    const { stage, salesProgress, interaction } = staged.get(id) ?? unstaged;
    const items = workOf.get(id) ?? [];
    // An 'unplanned' item speaks for the customer only when there is no other kind. The first
    // remaining item supplies blocker, next action and due date.
    const first = items.find(({ kind }) => kind !== 'unplanned') ?? items[0];
    // A contact's chats count if their address fits this customer's phone. Hidden addresses are
    // kept without that comparison. An account without a name, or with an empty one, gets the
    // general label.
    return {
      id,
      name,
      company,
      phone: phoneE164,
      aliases: [...aliases],
      firstSeenAt,
      accountIds,
      contactIds,
      accounts: accountIds.map((account) => accountNames.get(account) || '账号'),
      conversationIds: contactIds
        .flatMap((contact) => chatsOf.get(contact) ?? [])
        .filter(
          ({ providerConversationId: address }) =>
            isHiddenAddress(address) || isAddressOf(address, phoneE164),
        )
        .map((chat) => chat.id),
      stage,
      salesProgress,
      interaction,
      ...(times.get(id) ?? { lastAt: null, lastCustomerAt: null, lastOurAt: null }),
      waitingConversations: waitingOf.get(id) ?? [],
      blocker: first?.blocker ?? '',
      nextAction: first?.nextAction ?? '',
      dueAt: first?.dueAt ?? null,
      contactedThisWeek: contacted.has(id),
      work: items,
    };
  };
  return facts.customers.map(rowOf);
}

type Stage = Pick<CustomerRow, 'stage' | 'salesProgress' | 'interaction'>;

/** How a customer stands in whose conversations nothing points to business. */
export const unstaged: Stage = {
  stage: '普通联系人 / 待确认',
  salesProgress: resolveSalesStage({}),
  interaction: conversationInteraction(null),
};

/**
 * Turns the groups, which list customers under each stage, into a lookup by customer id. If an id
 * stood in two stages, the later one would win.
 */
function stagesOf({ stages }: Pick<CrmWorkList, 'stages'>): Map<string, Stage> {
  const entry = (stage: string, { id, salesProgress, interaction }: StagedCustomer) =>
    [id, { stage, salesProgress, interaction }] as const;
  return new Map(
    stages.flatMap(({ stage, customers }) => customers.map((customer) => entry(stage, customer))),
  );
}

type MessageTimes = Pick<CustomerRow, 'lastAt' | 'lastCustomerAt' | 'lastOurAt'>;

/** When each customer was last in touch; a time still to come says nothing of who wrote last. */
function messageTimes({ facts }: OverviewContext, now: number): Map<string, MessageTimes> {
  // Times are compared as strings, which is right as long as the events use the same ISO format in
  // UTC.
  const asOf = new Date(now).toISOString();
  const times = new Map<string, MessageTimes>();
  // The oldest come first.
  for (const { kind, customerId, occurredAt } of facts.events) {
    if (kind !== 'message_in' && kind !== 'message_out') continue;
    const known = times.get(customerId) ?? { lastAt: null, lastCustomerAt: null, lastOurAt: null };
    // Each later event overwrites the one before, so this depends on the order of the events. At
    // 10:00, with a message in at 09:00 and one out dated 11:00, lastAt is 11:00, lastCustomerAt
    // 09:00 and lastOurAt stays null.
    known.lastAt = occurredAt;
    if (occurredAt <= asOf) known[kind === 'message_in' ? 'lastCustomerAt' : 'lastOurAt'] = occurredAt;
    times.set(customerId, known);
  }
  return times;
}
