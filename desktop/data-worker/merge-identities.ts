import { findAddressHolder, findNumberHolder, takeNumber } from '../../server/db/contacts/number-holder.ts';
import { migrateCustomerIdentities } from '../../server/db/crm/customer-migration.ts';
import type { Database, DatabaseTransaction } from '../../server/db/engine/database.ts';
import { parameterList } from '../../server/db/engine/parameter-values.ts';
import { addressesOf, addressForms, phoneForms, phoneOfAddress } from '../../shared/contacts/chat-address.ts';
import { formerAddress } from '../../shared/conversations/read-only-chat.ts';
import { shareNumbers } from './merge-numbers.ts';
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

  const { rows } = await source.query<{ id: string }>('SELECT DISTINCT account_id AS id FROM contacts');
  const used = new Set(rows.map(({ id }) => id));
  const newAccounts = (await findAccounts(merge)).filter(({ id }) => used.has(id));
  await addAccounts(merge, newAccounts);
  await shareNumbers(merge);
  const contacts = await readTable<ContactRow>(source, 'contacts');
  const conversations = await readTable<ConversationRow>(source, 'conversations');
  await mergeContacts(merge, contacts, newAccounts);
  await findCustomers(merge, contacts);
  const imported = await mergeConversations(merge, conversations, newAccounts);
  return { ids, imported, newAccounts: newAccounts.length };
}

async function readTable<Row extends object>(source: Database, table: string): Promise<Row[]> {
  const { rows } = await source.query<Row>(`SELECT * FROM ${table}`);
  return rows;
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

/** Gives the rows of accounts that the target never had: nothing of them has to be looked for. */
function takeWhole<Row extends { id: string; account_id: string }>(
  rows: readonly Row[],
  newAccounts: readonly AccountRow[],
  ids: Map<unknown, string>,
): Row[] {
  const areNew = new Set(newAccounts.map(({ id }) => id));
  const taken = rows.filter((row) => areNew.has(row.account_id));
  for (const { id } of taken) ids.set(id, id);
  return taken;
}

/** A person is the same contact there under the same id, else under the present number, else at the first address. */
async function mergeContacts(
  merge: Merge,
  contacts: readonly ContactRow[],
  newAccounts: readonly AccountRow[],
): Promise<void> {
  const { target, ids } = merge;
  const added = takeWhole(contacts, newAccounts, ids.contact_id);
  const { rows } = await target.query<ContactRow>('SELECT id, account_id FROM contacts');
  const accountOf = new Map(rows.map(({ id, account_id }) => [id, account_id]));
  const byId = new Map(contacts.map((contact) => [contact.id, contact]));
  const found = new Set<string>();
  const find = async (search: (contact: ContactRow) => Promise<{ id: string } | undefined>) => {
    for (const contact of contacts) {
      if (ids.contact_id.has(contact.id)) continue;
      const known = await search(moveRow(contact, ids));
      if (!known) continue;
      ids.contact_id.set(contact.id, known.id);
      found.add(known.id);
    }
  };
  await find(async ({ id, account_id }) => {
    const account = accountOf.get(id);
    if (account && account !== account_id) throw new Error('联系人账号冲突，当前数据未修改');
    return account ? { id } : undefined;
  });
  const passedOn: string[] = [];
  await find(async ({ account_id, phone }) => {
    const holder = await findNumberHolder(target, account_id, phone ?? '');
    const sameHere = holder && byId.get(holder.id);
    if (phone && sameHere && hasPassedOn(sameHere, phone)) passedOn.push(phone);
    return holder;
  });
  if (passedOn.length > 0) {
    const subject = `备份中 ${passedOn.join('、')} 已经属于另一位联系人`;
    throw new Error(`${subject}。请先更正当前数据中使用这个号码的联系人，再合并`);
  }
  await find(async ({ account_id, provider_contact_id }) => {
    const holder = await findAddressHolder(target, account_id, provider_contact_id);
    return holder && !found.has(holder.id) ? holder : undefined;
  });
  for (const contact of contacts) {
    if (ids.contact_id.has(contact.id)) continue;
    const { id, account_id, phone, provider_contact_id } = moveRow(contact, ids);
    if (phone) await takeNumber(target, account_id, id, phone);
    const address = await addressThere(merge, account_id, id, provider_contact_id, id);
    added.push({ ...contact, account_id, provider_contact_id: address });
    ids.contact_id.set(id, id);
  }
  const unlinked = added.map((contact) => ({ ...contact, customer_id: null }));
  await addRows(target, 'contacts', unlinked, ['id', 'account_id']);
}

/**
 * Whether the contact had the number and was given another. The source is the later one then: the target doesn't know yet that
 * somebody else has the number, and would take both for one person. Who has kept their number was only stored a second time.
 */
function hasPassedOn({ phone: present, provider_contact_id: first }: ContactRow, phone: string): boolean {
  return present !== null && !addressesOf(present).includes(first) && !phoneForms(phone).includes(present);
}

/** Adds the conversations that the target lacks, and gives their ids in the source. */
async function mergeConversations(
  merge: Merge,
  conversations: readonly ConversationRow[],
  newAccounts: readonly AccountRow[],
): Promise<Set<string>> {
  const { target, ids } = merge;
  const added = takeWhole(conversations, newAccounts, ids.conversation_id);
  const imported = new Set(added.map(({ id }) => id));
  const { rows } = await target.query<{ id: string }>('SELECT id FROM conversations');
  const present = new Set(rows.map(({ id }) => id));
  for (const conversation of conversations) {
    if (imported.has(conversation.id)) continue;
    const moved = moveRow(conversation, ids);
    const known = present.has(moved.id) ? moved.id : await findChat(merge, 'conversations', moved);
    if (!known) {
      // One that was removed comes back under the id that is kept there for its messages.
      moved.id = (await findChat(merge, 'conversation_history_links', moved)) ?? moved.id;
      const { id, account_id, contact_id, provider_conversation_id: address } = moved;
      moved.provider_conversation_id = await addressThere(merge, account_id, contact_id, address, id);
      added.push(moved);
      imported.add(conversation.id);
    }
    ids.conversation_id.set(conversation.id, known ?? moved.id);
  }
  await addRows(target, 'conversations', added, ['id', 'account_id', 'provider_conversation_id']);
  return imported;
}

/** The id of the same chat: it has the same id, or is with the same contact at the same address. */
async function findChat(
  { target }: Merge,
  table: 'conversations' | 'conversation_history_links',
  { id, account_id, contact_id, provider_conversation_id }: ConversationRow,
): Promise<string | undefined> {
  const addresses = addressForms(provider_conversation_id);
  const { rows } = await target.query<{ id: string }>(
    `SELECT id FROM ${table} WHERE id = $1
       OR (account_id = $2 AND contact_id = $3 AND provider_conversation_id IN (${parameterList(addresses, 4)}))`,
    [id, account_id, contact_id, ...addresses],
  );
  return (rows.find((row) => row.id === id) ?? rows[0])?.id;
}

/** The contact's address there. What belongs to another contact by now is left out, so that nobody is written to by it. */
async function addressThere(
  { target }: Merge,
  accountId: string,
  contactId: string,
  address: string,
  rowId: string,
): Promise<string> {
  const phone = phoneOfAddress(address);
  const present = await findNumberHolder(target, accountId, phone);
  if (present?.id === contactId) await takeNumber(target, accountId, contactId, phone);
  const holder = present ?? (await findAddressHolder(target, accountId, address));
  return holder && holder.id !== contactId ? formerAddress + rowId : address;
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
