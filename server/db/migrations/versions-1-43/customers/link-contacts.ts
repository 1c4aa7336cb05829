import { createHash } from 'node:crypto';
import { insertAllIfAbsent } from '../../../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../../../engine/database.ts';
import { databaseTimestamp } from '../../../engine/database-timestamp.ts';
import { parameterList } from '../../../engine/parameter-values.ts';
import { inSets } from '../sets.ts';
import { stableId } from '../stable-id.ts';
import { type Contact, type CustomerGroup, planCustomerMerges } from './merge-plan.ts';

/** Joins all contacts to customers, and keeps the plan as the record of what was merged. */
export async function linkContacts(transaction: DatabaseTransaction): Promise<void> {
  const contacts = await readContacts(transaction);
  if (contacts.length === 0) return;
  const plan = planCustomerMerges(contacts);
  const now = databaseTimestamp(new Date());
  const report = JSON.stringify(plan);
  const reportKey = createHash('sha256').update(report).digest('hex');
  const reportRow = { id: stableId(`report:${reportKey}`), report_key: reportKey, report_json: report };
  await insertAllIfAbsent(transaction, 'customer_merge_reports', [{ ...reportRow, created_at: now }]);

  const { customers, links } = joinOneByOne(contacts);
  await inSets([...customers.values()], (set) =>
    insertAllIfAbsent(transaction, 'customers', set.map(customerRow)),
  );
  await inSets(links, (set) => setCustomers(transaction, set));
  await inSets(plan.pending, (set) =>
    insertAllIfAbsent(
      transaction,
      'customer_identity_pending',
      set.map(({ contactId, phone, reason }) => ({
        contact_id: contactId,
        raw_phone: phone,
        reason,
        created_at: now,
        updated_at: now,
      })),
    ),
  );
}

/** The contacts by their ids, cut to what the customer's columns hold. */
async function readContacts(transaction: DatabaseTransaction): Promise<Contact[]> {
  const { rows } = await transaction.query<{
    id: string;
    account_id: string;
    phone: string | null;
    display_name: string;
    alias: string;
    company: string;
    created_at: string;
    last_seen_at: string | null;
    updated_at: string;
    origin: string;
  }>(
    `SELECT id, account_id, phone, display_name, alias, company, created_at, last_seen_at, updated_at, origin
     FROM contacts ORDER BY id`,
  );
  return rows.map((row) => ({
    id: row.id,
    accountId: row.account_id,
    phone: row.phone && cut(row.phone),
    name: cut(row.display_name),
    alias: row.alias,
    company: row.company,
    createdAt: row.created_at,
    lastSeenAt: row.last_seen_at && row.last_seen_at > row.updated_at ? row.last_seen_at : row.updated_at,
    origin: row.origin,
  }));
}

const cut = (text: string) => (text.length <= 255 ? text : Array.from(text).slice(0, 255).join(''));

interface Link {
  contact: string;
  customer: string;
}

/** Customers grew with each contact that came to them, and so they do here. */
function joinOneByOne(contacts: readonly Contact[]) {
  const customers = new Map<string, CustomerGroup>();
  const links: Link[] = [];
  for (const contact of contacts) {
    const [own] = planCustomerMerges([contact]).groups;
    if (!own) continue;
    const { phone } = own;
    customers.set(phone, joined(customers.get(phone) ?? own, own, contact.name));
    links.push({ contact: contact.id, customer: stableId(phone) });
  }
  return { customers, links };
}

/** The contact seen last names the customer, the one created first says where the customer came from. */
function joined(customer: CustomerGroup, own: CustomerGroup, displayName: string): CustomerGroup {
  const latest = own.lastSeenAt >= customer.lastSeenAt;
  const earliest = own.firstSeenAt < customer.firstSeenAt;
  const name = latest ? own.name : customer.name;
  const aliases = new Set([...customer.aliases, customer.name, own.name, displayName]);
  aliases.delete(name);
  aliases.delete('');
  return {
    ...customer,
    name,
    company: own.company && (latest || !customer.company) ? own.company : customer.company,
    aliases: [...aliases].sort(),
    firstSeenAt: earliest ? own.firstSeenAt : customer.firstSeenAt,
    lastSeenAt: latest ? own.lastSeenAt : customer.lastSeenAt,
    createdSource: earliest ? own.createdSource : customer.createdSource,
  };
}

function customerRow(customer: CustomerGroup) {
  return {
    id: stableId(customer.phone),
    phone_e164: customer.phone,
    name: customer.name,
    company: customer.company,
    aliases_json: JSON.stringify(customer.aliases),
    first_seen_at: databaseTimestamp(customer.firstSeenAt),
    last_seen_at: databaseTimestamp(customer.lastSeenAt),
    created_source: customer.createdSource,
  };
}

async function setCustomers(transaction: DatabaseTransaction, links: readonly Link[]): Promise<void> {
  const contacts = links.map(({ contact }) => contact);
  const choices = links.map((_, index) => `WHEN $${index + 1} THEN $${links.length + index + 1}`);
  await transaction.query(
    `UPDATE contacts SET customer_id = CASE id ${choices.join(' ')} END
     WHERE id IN (${parameterList(contacts, 1)})`,
    [...contacts, ...links.map(({ customer }) => customer)],
  );
}
