import { addressForms, openAddress } from '../../../shared/contacts/chat-address.ts';
import { linkCustomer } from '../crm/customer-master.ts';
import { recordPastFacts } from '../crm/followup-facts.ts';
import { updateRow, upsert } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { dbTime, now } from '../records.ts';
import { communicationTables } from '../schema/table-catalogue.ts';
import { addressed, findAddressHolder, findNumberAt, findNumberHolder } from './number-holder.ts';

/*
 * Who hides their number is named by an address of the channel's own, and is found and answered by it. Where the channel tells the
 * number too, that is kept: whoever is known by number and begins to hide it stays who they are, and whoever was only known by the
 * hidden address gets the number.
 */
export const hiddenAddresses = {
  findOpenAddress,
  findHiddenAddress,
  noteNumberBehind,
  replaceHiddenAddress,
  listHiddenPeople,
};

/** The address of the number, if the channel has ever told it; else the hidden one. */
async function findOpenAddress(
  handle: DatabaseTransaction,
  accountId: string,
  hidden: string,
): Promise<string> {
  const phone = await findNumberAt(handle, accountId, hidden);
  return phone ? openAddress(hidden, phone) : hidden;
}

/** Of whoever has the number now, if the channel has told both. */
async function findHiddenAddress(
  handle: DatabaseTransaction,
  accountId: string,
  phone: string,
): Promise<string | undefined> {
  const { rows } = await handle.query<{ address: string }>(
    'SELECT address FROM hidden_addresses WHERE account_id = $1 AND phone = $2',
    [accountId, phone],
  );
  return rows[0]?.address;
}

/** The hidden addresses of a linked phone's customers whose number nobody has told. */
async function listHiddenPeople(handle: DatabaseTransaction, accountId: string): Promise<string[]> {
  const { rows } = await handle.query<{ address: string }>(
    `SELECT provider_contact_id AS address FROM contacts WHERE account_id = $1 AND provider_contact_id LIKE '%@lid'
     UNION SELECT provider_conversation_id FROM conversations
       WHERE account_id = $1 AND provider_conversation_id LIKE '%@lid'`,
    [accountId],
  );
  return rows.map(({ address }) => address);
}

/** The channel tells both. True when somebody is known by the number from now on who wasn't. */
async function noteNumberBehind(
  database: Database,
  accountId: string,
  hidden: string,
  phone: string,
): Promise<boolean> {
  // Every message tells it again. Somebody may have got a chat there while it was told.
  const isNoted = (await findNumberAt(database, accountId, hidden)) === phone;
  if (isNoted && !(await findAddressHolder(database, accountId, hidden))) return false;
  return retryTransaction(database, async (transaction) => {
    if (!(await lockShared(transaction, 'channel_accounts', accountId))) return false;
    const row = { account_id: accountId, address: hidden, phone };
    // Whoever had the number before is another person, and not to be taken for this one when they hide their new number.
    const former = await findHiddenAddress(transaction, accountId, phone);
    if (former && former !== hidden) {
      const isFormer = 'account_id = $1 AND address = $2';
      await transaction.query(`DELETE FROM hidden_addresses WHERE ${isFormer}`, [accountId, former]);
    }
    await upsert(transaction, 'hidden_addresses', row, ['account_id', 'address'], ['phone']);
    return revealNumber(transaction, accountId, hidden, phone);
  });
}

/**
 * Gives the number to the person at the hidden address, or makes one of them and the contact who has it. Their chat goes on under
 * the number, unless there is one with it: both stay then, with the same contact.
 */
export async function revealNumber(
  transaction: DatabaseTransaction,
  accountId: string,
  hidden: string,
  phone: string,
): Promise<boolean> {
  const person = await findAddressHolder(transaction, accountId, hidden);
  if (!person) return false;
  const address = openAddress(hidden, phone);
  const known =
    (await findNumberHolder(transaction, accountId, phone)) ??
    (await findAddressHolder(transaction, accountId, address)) ??
    person;
  // The user says that they are two people, and gave this one a number too.
  if (known.id !== person.id && person.phone) return false;
  if (known.id !== person.id) await joinContacts(transaction, person.id, known.id);
  else if (!person.phone) await giveNumber(transaction, person.id, phone, hidden);
  const isMoved = await moveAddress(transaction, accountId, hidden, address);
  if (person.phone) return isMoved;
  const customerId = await linkCustomer(transaction, known.id);
  if (customerId) await recordPastFacts(transaction, customerId, known.id);
  return true;
}

/** Who never gave a name went by the address, and goes by the number now. */
async function giveNumber(
  transaction: DatabaseTransaction,
  id: string,
  phone: string,
  hidden: string,
): Promise<void> {
  await transaction.query(
    `UPDATE contacts SET phone = $2, updated_at = $3,
       display_name = CASE WHEN display_name = $4 THEN $2 ELSE display_name END
     WHERE id = $1`,
    [id, phone, dbTime(now()), hidden],
  );
}

/** The channel names the same person by another address, as after a change of the number that they hide. */
async function replaceHiddenAddress(
  database: Database,
  accountId: string,
  earlier: string,
  present: string,
): Promise<void> {
  await retryTransaction(database, async (transaction) => {
    if (await lockShared(transaction, 'channel_accounts', accountId)) {
      await moveAddress(transaction, accountId, earlier, present);
    }
  });
}

/** What is at the address goes to the new one, where that is free. Says whether anything did. */
async function moveAddress(
  transaction: DatabaseTransaction,
  accountId: string,
  from: string,
  to: string,
): Promise<boolean> {
  const findAt = async (addresses: readonly string[]) => {
    const found: { table: string; column: string; id: string }[] = [];
    for (const [table, column] of addressed) {
      const { rows } = await transaction.query<{ id: string }>(
        `SELECT id FROM ${table} WHERE account_id = $1 AND ${column} IN (${parameterList(addresses, 2)})`,
        [accountId, ...addresses],
      );
      found.push(...rows.map(({ id }) => ({ table, column, id })));
    }
    return found;
  };
  // A removed chat comes back to its address, too, which no other may take meanwhile.
  const taken = new Set((await findAt(addressForms(to))).map(({ column }) => column));
  const moving = (await findAt([from])).filter(({ column }) => !taken.has(column));
  for (const { table, column, id } of moving) await updateRow(transaction, table, id, { [column]: to });
  return moving.length > 0;
}

/** All that refers to a contact, but for what says that nobody knows who it is. */
const referring = [
  'conversations',
  'conversation_history_links',
  'workbench_client_tasks',
  'workbench_documents',
];

/** Who a contact is, and how the channel came to know them. */
const identity = [
  ...['id', 'account_id', 'provider_contact_id', 'phone', 'customer_id', 'display_name', 'avatar_url'],
  ...['source', 'origin', 'last_seen_at', 'created_at', 'updated_at'],
];
/** Every other column: what is told of a contact by the user, and by themselves. */
const noted = communicationTables
  .flatMap(({ name, columns }) => (name === 'contacts' ? columns : []))
  .filter((column) => !identity.includes(column));

/** Two contacts turned out to be one person. What is noted on the first counts where the second has nothing. */
async function joinContacts(transaction: DatabaseTransaction, from: string, to: string): Promise<void> {
  const { rows } = await transaction.query<Record<string, unknown>>(
    `SELECT id, ${noted.join(', ')} FROM contacts WHERE id IN ($1, $2) FOR UPDATE`,
    [from, to],
  );
  const [left, kept] = [from, to].map((id) => rows.find((row) => row.id === id));
  const missing = noted.filter((column) => !kept?.[column]).map((column) => [column, left?.[column]]);
  await updateRow(transaction, 'contacts', to, Object.fromEntries(missing));
  for (const table of referring) {
    const { rows: own } = await transaction.query<{ id: string }>(
      `SELECT id FROM ${table} WHERE contact_id = $1 FOR UPDATE`,
      [from],
    );
    // By the id, which tells whoever follows the commits whose row it is.
    for (const { id } of own) await updateRow(transaction, table, id, { contact_id: to });
  }
  await transaction.query('DELETE FROM customer_identity_pending WHERE contact_id = $1', [from]);
  await transaction.query('DELETE FROM contacts WHERE id = $1', [from]);
}
