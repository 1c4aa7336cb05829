import { migrateCustomerIdentities } from '../../server/db/crm/customer-migration.ts';
import type { Database, DatabaseTransaction } from '../../server/db/engine/database.ts';
import type { SqlValue } from '../../server/db/engine/parameter-values.ts';
import { isAddressOf } from '../../shared/contacts/chat-address.ts';
import { formerAddress } from '../../shared/conversations/read-only-chat.ts';
import { addRows, insertNewRows, type Merge, type MovedIds, moveRow } from './merge-rows.ts';

interface AccountRow {
  id: string;
  owner_user_id: string | null;
  provider: string;
  phone: string | null;
}

interface ContactRow {
  id: string;
  account_id: string;
  provider_contact_id: string;
  phone: string | null;
  customer_id: string | null;
}

interface ConversationRow {
  id: string;
  account_id: string;
  contact_id: string;
  provider_conversation_id: string;
}

export interface MergedIdentities {
  ids: MovedIds;
  /** The conversations that only the source had, by their ids. */
  imported: Set<unknown>;
  newAccounts: number;
}

/** Finds the source's accounts, contacts, customers and conversations in the target, and adds those that it lacks. */
export async function mergeIdentities(
  source: Database,
  target: DatabaseTransaction,
): Promise<MergedIdentities> {
  const contacts = await readTable<ContactRow>(source, 'contacts');
  const conversations = await readTable<ConversationRow>(source, 'conversations');
  const messageIds = new Map();
  const ids = {
    account_id: new Map(),
    contact_id: new Map(),
    customer_id: new Map(),
    conversation_id: new Map(),
    message_id: messageIds,
    inbound_message_id: messageIds,
    up_to_message_id: messageIds,
  };
  const merge = { source, target, ids };

  const lackingAccounts = await findAccounts(merge);
  const lackingConversations = await findConversations(merge, conversations);
  const used = new Set([...contacts, ...lackingConversations].map((row) => row.account_id));
  const newAccounts = lackingAccounts.filter(({ id }) => used.has(id));
  await addAccounts(merge, newAccounts);
  for (const contact of contacts) await mergeContact(merge, contact);
  await findCustomers(merge, contacts);
  await addConversations(merge, lackingConversations);
  const imported = new Set(lackingConversations.map(({ id }) => id));
  return { ids, imported, newAccounts: newAccounts.length };
}

async function readTable<Row extends object>(source: Database, table: string): Promise<Row[]> {
  const { rows } = await source.query<Row>(`SELECT * FROM ${table}`);
  return rows;
}

/** Two are a conflict, unless the row itself has released its address to the other since. */
async function findOne<Row extends { id: string; address: string }>(
  { target }: Merge,
  subject: string,
  query: string,
  params: readonly [id: string, ...others: SqlValue[]],
): Promise<Row | undefined> {
  const { rows } = await target.query<Row>(query, params);
  const released = rows.find(({ id, address }) => id === params[0] && address.startsWith(formerAddress));
  if (released) return released;
  if (rows.length > 1) throw new Error(`${subject}映射不唯一，整次数据库合并已回滚`);
  return rows[0];
}

/**
 * Gives the accounts that the target lacks. A number that was linked again has a new account, and on either side the old
 * one may stand beside it, logged out. So the newest are the same first, and none is the same as two.
 */
async function findAccounts({ source, target, ids }: Merge): Promise<AccountRow[]> {
  const newestFirst = 'SELECT * FROM channel_accounts ORDER BY last_connected_at DESC NULLS LAST';
  const { rows: accounts } = await source.query<AccountRow>(newestFirst);
  const { rows: present } = await target.query<AccountRow>(newestFirst);
  const known = new Set(accounts.map(({ id }) => id));
  const relinked = new Set(present.filter(({ id }) => !known.has(id)));

  const lacking: AccountRow[] = [];
  for (const account of accounts) {
    const own = present.find(({ id }) => id === account.id);
    if (own && !mayBeSame(own, account)) throw new Error('账号所有者或身份冲突，当前数据未修改');
    const isRelinked = (other: AccountRow) => other.phone === account.phone && mayBeSame(other, account);
    const found = own ?? (account.phone ? [...relinked].find(isRelinked) : undefined);
    if (found) {
      ids.account_id.set(account.id, found.id);
      relinked.delete(found);
    } else {
      lacking.push(account);
    }
  }
  return lacking;
}

/** The phone is not known before the first login. */
function mayBeSame(one: AccountRow, other: AccountRow): boolean {
  const isSamePhone = !one.phone || !other.phone || one.phone === other.phone;
  return one.owner_user_id === other.owner_user_id && one.provider === other.provider && isSamePhone;
}

/** They come without their login, which stays with the computer that the backup is from. */
async function addAccounts({ target, ids }: Merge, accounts: readonly AccountRow[]): Promise<void> {
  const loggedOut = { status: 'logged_out', qr_data_url: null, last_error: null };
  const rows = accounts.map((account) => ({ ...account, ...loggedOut }));
  await insertNewRows(target, 'channel_accounts', rows);
  for (const { id } of accounts) ids.account_id.set(id, id);
}

/** Gives the conversations that the target lacks. */
async function findConversations(
  merge: Merge,
  conversations: readonly ConversationRow[],
): Promise<ConversationRow[]> {
  const lacking: ConversationRow[] = [];
  for (const conversation of conversations) {
    const { id, account_id, contact_id, provider_conversation_id } = moveRow(conversation, merge.ids);
    const found = await findOne<{ id: string; address: string; contact_id: string }>(
      merge,
      '会话',
      `SELECT id, provider_conversation_id AS address, contact_id FROM conversations
       WHERE id = $1 OR (account_id = $2 AND provider_conversation_id = $3)`,
      [id, account_id, provider_conversation_id],
    );
    const isOther = found && found.id !== id && found.contact_id !== contact_id;
    if (isOther && (await hasMoved(merge, contact_id, provider_conversation_id))) {
      lacking.push({ ...conversation, provider_conversation_id: `${formerAddress}${id}` });
    } else if (found) merge.ids.conversation_id.set(id, found.id);
    else lacking.push(conversation);
  }
  return lacking;
}

/** Whether the contact has another number in the target, so that a chat at the address is somebody else's there. */
async function hasMoved({ target }: Merge, contactId: string, address: string): Promise<boolean> {
  const { rows } = await target.query<{ phone: string | null }>('SELECT phone FROM contacts WHERE id = $1', [
    contactId,
  ]);
  const phone = rows[0]?.phone;
  return Boolean(phone) && !isAddressOf(address, phone ?? '');
}

/** A chat that was removed from the target comes back under the id that is kept there for its messages. */
async function addConversations(
  { target, ids }: Merge,
  conversations: readonly ConversationRow[],
): Promise<void> {
  const added: ConversationRow[] = [];
  for (const conversation of conversations) {
    const moved = moveRow(conversation, ids);
    const { rows } = await target.query<{ id: string }>(
      'SELECT id FROM conversation_history_links WHERE account_id = $1 AND provider_conversation_id = $2',
      [moved.account_id, moved.provider_conversation_id],
    );
    const id = rows[0]?.id ?? moved.id;
    ids.conversation_id.set(conversation.id, id);
    added.push({ ...moved, id });
  }
  await addRows(target, 'conversations', added, ['id', 'account_id', 'provider_conversation_id']);
}

async function mergeContact(merge: Merge, contact: ContactRow): Promise<void> {
  const moved = { ...moveRow(contact, merge.ids), customer_id: null };
  const { id, account_id, provider_contact_id, phone } = moved;
  const found = await findOne<{ id: string; address: string; account_id: string }>(
    merge,
    '联系人',
    `SELECT id, account_id, provider_contact_id AS address FROM contacts
     WHERE id = $1 OR (account_id = $2 AND (provider_contact_id = $3 OR phone = $4))`,
    [id, account_id, provider_contact_id, phone],
  );
  if (found && found.account_id !== account_id) throw new Error('联系人账号冲突，当前数据未修改');
  if (!found) await insertNewRows(merge.target, 'contacts', [moved]);
  merge.ids.contact_id.set(id, found?.id ?? id);
}

/**
 * A customer's id is made from the phone, and what happened under a phone stays with its customer when a contact gets
 * another. For a customer that the target never had, the one of its contact there takes the place.
 */
async function findCustomers({ target, ids }: Merge, contacts: readonly ContactRow[]): Promise<void> {
  await migrateCustomerIdentities(target);
  const { rows: customers } = await target.query<{ id: string }>('SELECT id FROM customers');
  const known = new Set(customers.map(({ id }) => id));
  const { rows: linked } = await target.query<{ id: string; customer_id: string | null }>(
    'SELECT id, customer_id FROM contacts',
  );
  const customerOf = new Map(linked.map((contact) => [contact.id, contact.customer_id]));
  for (const { id, customer_id } of contacts) {
    if (!customer_id) continue;
    const customer = known.has(customer_id) ? customer_id : customerOf.get(ids.contact_id.get(id) ?? id);
    if (customer) ids.customer_id.set(customer_id, customer);
  }
}
