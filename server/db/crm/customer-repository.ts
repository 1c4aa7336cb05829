import { phoneForms } from '../../../shared/contacts/chat-address.ts';
import type { FollowupKind } from '../../../shared/crm/analytics.ts';
import type { Customer } from '../../../shared/crm/crm-customer.ts';
import { normalizeCustomerPhone } from '../../../shared/crm/customer-identity.ts';
import type { ManualFollowup } from '../../../shared/crm/customer-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { requireOwner } from '../records.ts';
import { requestedId } from '../requested-id.ts';
import { linkCustomer } from './customer-master.ts';
import { checkCustomer, checkPlace } from './customer-place.ts';
import { recordFollowupEvent } from './followup-facts.ts';

/**
 * An owner's customers and what happened with them. The rows of `customers` are shared by all owners: names and companies
 * always come from the owner's own contacts.
 */
export const customerReads = {
  listCustomers,
  listPendingIdentities,
  listFollowupEvents,
  addManualFollowup,
  promoteContact,
};

export const customerNotFound = () => new DomainError('CUSTOMER_NOT_FOUND', 404, '客户不存在或无权访问');
const conversationNotFound = () => new DomainError('CONVERSATION_NOT_FOUND', 404, '客户会话不存在或无权访问');

/** A contact, and the customer that it is. */
export interface CustomerContactRow {
  id: string;
  account_id: string;
  customer_id: string;
  alias: string;
  display_name: string;
  company: string;
  client_stage_override: string | null;
  client_blocker: string | null;
  updated_at: string;
  phone_e164: string;
  first_seen_at: string;
  last_seen_at: string;
  created_source: string;
}

/** Those with the contact that changed last come first, and that contact names them. */
async function listCustomers(handle: DatabaseTransaction, owner: string): Promise<Customer[]> {
  return customersOf(await selectContacts(handle, owner, null));
}

/** The contact that changed last first. Of those who are no customer, everything about one is null. */
export async function selectContacts(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  ids?: readonly string[],
): Promise<CustomerContactRow[]> {
  requireOwner(owner);
  const those = ids && parameterList(ids, 3);
  const { rows } = await handle.query<CustomerContactRow>(
    `SELECT p.id, p.account_id, p.customer_id, p.alias, p.display_name, p.company, p.client_stage_override,
       p.client_blocker, p.updated_at, k.phone_e164, k.first_seen_at, k.last_seen_at, k.created_source
     FROM contacts p
     JOIN channel_accounts a ON a.id = p.account_id
     LEFT JOIN customers k ON k.id = p.customer_id
     WHERE a.owner_user_id = $1 AND ($2::text IS NULL OR p.account_id = $2)
       ${those ? `AND (p.id IN (${those}) OR p.customer_id IN (${those}))` : ''}
     ORDER BY p.updated_at DESC, p.id`,
    [owner, accountId, ...(ids ?? [])],
  );
  return rows;
}

export function customersOf(contacts: readonly CustomerContactRow[]): Customer[] {
  const known = contacts.filter(({ customer_id }) => customer_id);
  return Array.from(Map.groupBy(known, ({ customer_id }) => customer_id).values(), customerOf);
}

function customerOf(contacts: CustomerContactRow[]): Customer {
  const [latest] = contacts as [CustomerContactRow];
  const name = latest.alias || latest.display_name || latest.phone_e164;
  const names = new Set(contacts.flatMap(({ alias, display_name }) => [alias, display_name]));
  names.delete(name);
  names.delete('');
  return {
    id: latest.customer_id,
    phoneE164: latest.phone_e164,
    name,
    company: contacts.find(({ company }) => company)?.company ?? '',
    aliases: [...names],
    firstSeenAt: latest.first_seen_at,
    lastSeenAt: latest.last_seen_at,
    createdSource: latest.created_source,
    accountIds: [...new Set(contacts.map((contact) => contact.account_id))],
    contactIds: contacts.map(({ id }) => id),
  };
}

/** The rows as they are stored: contacts who are no customer yet, with the reason. */
async function listPendingIdentities(handle: DatabaseTransaction, owner: string) {
  requireOwner(owner);
  const { rows } = await handle.query(
    `SELECT i.* FROM customer_identity_pending i
     JOIN contacts p ON p.id = i.contact_id
     JOIN channel_accounts a ON a.id = p.account_id
     WHERE a.owner_user_id = $1 ORDER BY i.created_at, i.contact_id`,
    [owner],
  );
  return rows;
}

interface FollowupEventRow {
  id: string;
  account_id: string;
  conversation_id: string | null;
  kind: FollowupKind;
  result: string | null;
  occurred_at: string;
  quote_id: string | null;
}

/** The rows as they are stored, the oldest first. */
async function listFollowupEvents(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
): Promise<FollowupEventRow[]> {
  await checkCustomer(handle, owner, customerId, customerNotFound);
  const { rows } = await handle.query<FollowupEventRow>(
    `SELECT e.* FROM followup_events e JOIN channel_accounts a ON a.id = e.account_id
     WHERE a.owner_user_id = $1 AND e.customer_id = $2 ORDER BY e.occurred_at, e.created_at, e.id`,
    [owner, customerId],
  );
  return rows;
}

/** Notes a call, a meeting or the like. Of the same request, asked again after a lost answer, the last words count. */
function addManualFollowup(
  database: Database,
  owner: string,
  { requestId, ...input }: ManualFollowup & { occurredAt: string },
) {
  requireOwner(owner);
  const { customerId, accountId, conversationId, kind, result, occurredAt } = input;
  const sourceKey = requestId ? `request:${requestedId(owner, requestId, customerId)}` : null;
  return retryTransaction(database, async (transaction) => {
    // The event refers to both, which everybody locks before the customer.
    await lockShared(transaction, 'channel_accounts', accountId);
    if (conversationId) await lockShared(transaction, 'conversations', conversationId);
    const { rows } = await transaction.query(
      `SELECT p.id FROM contacts p JOIN channel_accounts a ON a.id = p.account_id
       WHERE p.customer_id = $1 AND p.account_id = $2 AND a.owner_user_id = $3 LIMIT 1`,
      [customerId, accountId, owner],
    );
    if (rows.length === 0) throw customerNotFound();
    if (conversationId) {
      const place = { customerId, accountId, conversationId };
      await checkPlace(transaction, owner, place, conversationNotFound);
    }
    const id = await recordFollowupEvent(transaction, { ...input, source: 'manual', sourceKey });
    await updateRow(transaction, 'followup_events', id, {
      account_id: accountId,
      conversation_id: conversationId,
      kind,
      result,
      occurred_at: databaseTimestamp(occurredAt),
    });
    return { id, ...input, source: 'manual' as const };
  });
}

/** Makes a contact with a full number a customer. */
function promoteContact(database: Database, owner: string, contactId: string) {
  requireOwner(owner);
  return retryTransaction(database, async (transaction) => {
    const { rows } = await transaction.query<{ phone: string | null }>(
      `SELECT phone FROM contacts
       WHERE id = $1 AND account_id IN (SELECT id FROM channel_accounts WHERE owner_user_id = $2) FOR UPDATE`,
      [contactId, owner],
    );
    const [contact] = rows;
    if (!contact) throw new DomainError('CONTACT_NOT_FOUND', 404, '联系人不存在或无权访问');
    const phone = normalizeCustomerPhone(contact.phone);
    if (!phone) throw new DomainError('CUSTOMER_PHONE', 422, '请先补全含国家码的有效号码');
    const forms = phoneForms(phone);
    const known = await transaction.query(
      `SELECT id FROM customers WHERE phone_e164 IN (${parameterList(forms, 1)})`,
      forms,
    );
    const id = await linkCustomer(transaction, contactId);
    return { id, alreadyCustomer: known.rows.length > 0 };
  });
}
