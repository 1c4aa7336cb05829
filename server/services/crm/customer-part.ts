import { shanghaiPeriod } from '../../../shared/crm/analytics.ts';
import type { CustomerRecords } from '../../db/crm/customer-records.ts';

const DAY_MS = 86_400_000;
const MOST_KNOWN = 30;

/**
 * The records of one customer, or of a contact who is none. Nothing that is worked out of them needs anybody else's: two who
 * share a conversation, since a number was corrected, are one part.
 */
export class CustomerPart {
  readonly records: CustomerRecords;
  /** Of its customers and of its contacts, one of whom may be another customer since. */
  readonly keys: ReadonlySet<string>;
  readonly #known = new Map<string, unknown>();
  /** What is known stands from the one time to the other. */
  #from = 0;
  #until = 0;

  constructor(records: CustomerRecords) {
    const { facts, contacts } = records;
    this.records = records;
    this.keys = new Set([
      ...contacts.flatMap(({ id, customerId }) => [id, customerId ?? id]),
      ...facts.events.map(({ customerId }) => customerId),
    ]);
  }

  /** Of everything in it that somebody may write to. */
  ids(): string[] {
    const { facts, conversations, sales, today } = this.records;
    const rows = [conversations, sales, today.documents].flat();
    return [...this.keys, ...rows.map(({ id }) => id), ...facts.tasks.map(({ taskId }) => taskId)];
  }

  /** What `workOut` gives; the same again as long as neither the records nor the clock change it. */
  recall<Value>(name: string, now: number, workOut: () => Value): Value {
    if (now < this.#from || now >= this.#until) {
      this.#known.clear();
      this.#from = now;
      this.#until = nextChange(this.records, now);
    }
    if (this.#known.has(name)) return this.#known.get(name) as Value;
    const value = workOut();
    // Somebody looks at one period after the other.
    if (this.#known.size >= MOST_KNOWN) this.#known.clear();
    this.#known.set(name, value);
    return value;
  }

  forget(): void {
    this.#known.clear();
  }
}

/** Until then every comparison of the records with the clock ends as it does now: neither a day nor anything planned begins. */
function nextChange({ facts, conversations, messages, sales, today }: CustomerRecords, now: number): number {
  const asOf = new Date(now).toISOString();
  // The clocks of phones run ahead.
  const ahead = [...facts.events, ...messages, ...sales.map(({ current }) => current)]
    .filter(({ occurredAt }) => occurredAt > asOf)
    .map(({ occurredAt }) => Date.parse(occurredAt));
  // Silence is told in whole days.
  const silent = [
    ...conversations.map(({ lastInboundAt }) => lastInboundAt),
    ...today.conversations.map(({ lastMessage }) => lastMessage?.at),
  ].flatMap((time) => {
    const since = Date.parse(time ?? '');
    return Number.isNaN(since) ? [] : since + (Math.floor((now - since) / DAY_MS) + 1) * DAY_MS;
  });
  return Math.min(Date.parse(shanghaiPeriod('day', now).end), ...ahead, ...silent);
}

/** Each customer of the records with what is theirs. */
export function partsOf(records: CustomerRecords): CustomerPart[] {
  const { facts, contacts, conversations, notices, messages, quotations, sales, today } = records;
  /** Leads from one who shares a conversation with another to that one. */
  const joined = new Map<string, string>();
  const partOf = (key: string): string => {
    const other = joined.get(key);
    return other === undefined ? key : partOf(other);
  };
  const keys = new Map(contacts.map(({ id, customerId }) => [id, customerId ?? id]));
  const partners = new Map(conversations.map(({ id, contactId }) => [id, keys.get(contactId) ?? '']));
  for (const { customerId, conversationId } of facts.events) {
    const partner = partners.get(conversationId ?? '');
    if (partner === undefined) continue;
    const [from, to] = [partOf(customerId), partOf(partner)];
    if (from !== to) joined.set(from, to);
  }

  const byCustomer = <Row extends { customerId: string }>(rows: readonly Row[]) =>
    Map.groupBy(rows, ({ customerId }) => partOf(customerId));
  const byContact = <Row extends { contactId: string }>(rows: readonly Row[]) =>
    Map.groupBy(rows, ({ contactId }) => partOf(keys.get(contactId) ?? ''));
  const byChat = <Row extends { conversationId: string }>(rows: readonly Row[]) =>
    Map.groupBy(rows, ({ conversationId }) => partOf(partners.get(conversationId) ?? ''));
  const split = {
    customers: Map.groupBy(facts.customers, ({ id }) => partOf(id)),
    events: byCustomer(facts.events),
    tasks: byContact(facts.tasks),
    contacts: Map.groupBy(contacts, ({ id, customerId }) => partOf(customerId ?? id)),
    conversations: byContact(conversations),
    notices: byChat(notices),
    messages: byChat(messages),
    quotations: byContact(quotations),
    sales: byCustomer(sales),
    todayConversations: byContact(today.conversations),
    documents: byContact(today.documents),
  };
  const all = new Set([...split.contacts.keys(), ...split.events.keys()]);
  return Array.from(all, (key) => {
    const of = <Row>(rows: Map<string, Row[]>) => rows.get(key) ?? [];
    return new CustomerPart({
      facts: { customers: of(split.customers), events: of(split.events), tasks: of(split.tasks) },
      contacts: of(split.contacts),
      conversations: of(split.conversations),
      notices: of(split.notices),
      messages: of(split.messages),
      quotations: of(split.quotations),
      sales: of(split.sales),
      today: { conversations: of(split.todayConversations), documents: of(split.documents) },
    });
  });
}
