import { updateRow } from '../../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../../engine/database.ts';
import { databaseTimestamp } from '../../engine/database-timestamp.ts';
import type { SchemaVersion } from '../schema-version.ts';

/**
 * When a contact's number was corrected, older programs left behind what had happened with the customer, and the entry in
 * the owner's CRM list. Both follow to the number that the person has now.
 */
export const correctedNumbers: SchemaVersion = {
  version: 56,
  name: 'corrected_numbers',
  async apply(transaction) {
    const { rows: people } = await transaction.query<Person>(
      `SELECT p.id, p.account_id AS "accountId", COALESCE(a.owner_user_id, '') AS owner,
         p.customer_id AS "customerId", p.phone, p.provider_contact_id AS address
       FROM contacts p JOIN channel_accounts a ON a.id = p.account_id ORDER BY p.id`,
    );
    const holders = await findHolders(transaction, people);
    await moveEventsOfChats(transaction, people);
    await moveOtherEvents(transaction, holders);
    await moveCrmEntries(transaction, people, holders);
  },
};

interface Person {
  id: string;
  accountId: string;
  owner: string;
  customerId: string | null;
  phone: string | null;
  /** The first by which the channel knew the contact. */
  address: string;
}

interface CrmEntry {
  id: string;
  owner: string;
  phone: string;
  /** Of which contact it was made; the CRM's own id for one that came from there. */
  contact: string;
}

interface LeftInChat {
  chat: string;
  accountId: string;
  address: string;
  phone: string | null;
  /** Under which customer it was recorded, and whose contact's the chat is. */
  former: string;
  present: string;
  begin: string;
  until: string;
}

/** The digits of a phone or address, in the one of its forms that WhatsApp knows; empty for an address of another kind. */
function numberOf(text: string | null): string {
  const plain = (text ?? '').replace(/[\s()（）\p{Pd}]/gu, '');
  const digits = /^\+?(\d{8,15})(?:@s\.whatsapp\.net)?$/.exec(plain)?.[1] ?? '';
  return digits.replace(/^(55\d\d)9(?=[6-9]\d{7}$)|^(52)1(?=\d{10}$)|^(54)9(?=\d{10}$)/, '$1$2$3');
}

const keyOf = (accountId: string, number: string) => `${accountId} ${number}`;

/** Whose a number is on an account: of who has it now, else of whose chat is or was there, else of whose first it was. */
async function findHolders(
  transaction: DatabaseTransaction,
  people: readonly Person[],
): Promise<Map<string, Person>> {
  const byId = new Map(people.map((person) => [person.id, person]));
  const holders = new Map<string, Person>();
  const add = (person: Person | undefined, text: string | null) => {
    const number = numberOf(text);
    if (person && number) holders.set(keyOf(person.accountId, number), person);
  };
  for (const person of people) add(person, person.address);
  for (const table of ['conversation_history_links', 'conversations']) {
    const { rows } = await transaction.query<{ holder: string; address: string }>(
      `SELECT contact_id AS holder, provider_conversation_id AS address FROM ${table}`,
    );
    for (const { holder, address } of rows) add(byId.get(holder), address);
  }
  for (const person of people) add(person, person.phone);
  return holders;
}

/**
 * What happened in a chat happened with the person whose chat it is. So did what was noted without one meanwhile: on an
 * account, a number is one person's at a time.
 */
async function moveEventsOfChats(transaction: DatabaseTransaction, people: readonly Person[]): Promise<void> {
  const known = new Set(people.map(({ accountId, customerId }) => `${accountId} ${customerId}`));
  const { rows } = await transaction.query<LeftInChat>(
    `SELECT c.id AS chat, c.account_id AS "accountId", c.provider_conversation_id AS address, p.phone,
       e.customer_id AS former, p.customer_id AS present, e.begin, e.until
     FROM (SELECT conversation_id, customer_id, MIN(created_at) AS begin, MAX(created_at) AS until
       FROM followup_events GROUP BY conversation_id, customer_id) e
     JOIN conversations c ON c.id = e.conversation_id
     JOIN contacts p ON p.id = c.contact_id
     WHERE p.customer_id <> e.customer_id`,
  );
  for (const { chat, accountId, address, phone, former, present, begin, until } of rows) {
    // Older programs gave a chat to whoever got its number. What the one before had there is still that person's.
    if (known.has(`${accountId} ${former}`) && numberOf(address) === numberOf(phone)) continue;
    await transaction.query(
      `UPDATE followup_events SET customer_id = $1
       WHERE customer_id = $2 AND account_id = $3 AND (conversation_id = $4
         OR (conversation_id IS NULL AND created_at >= $5 AND created_at <= $6))`,
      [present, former, accountId, chat, databaseTimestamp(begin), databaseTimestamp(until)],
    );
  }
}

/** The rest of them, and what happened in chats that were removed for good. */
async function moveOtherEvents(
  transaction: DatabaseTransaction,
  holders: ReadonlyMap<string, Person>,
): Promise<void> {
  const { rows } = await transaction.query<{ accountId: string; former: string; phone: string }>(
    `SELECT DISTINCT e.account_id AS "accountId", e.customer_id AS former, k.phone_e164 AS phone
     FROM followup_events e JOIN customers k ON k.id = e.customer_id
     WHERE e.conversation_id IS NULL`,
  );
  for (const { accountId, former, phone } of rows) {
    const present = holders.get(keyOf(accountId, numberOf(phone)))?.customerId;
    if (!present || present === former) continue;
    await transaction.query(
      `UPDATE followup_events SET customer_id = $1
       WHERE customer_id = $2 AND account_id = $3 AND conversation_id IS NULL`,
      [present, former, accountId],
    );
  }
}

/** An entry belongs to the contact it was made of, unless that person is known by its number on another account. */
async function moveCrmEntries(
  transaction: DatabaseTransaction,
  people: readonly Person[],
  holders: ReadonlyMap<string, Person>,
): Promise<void> {
  const { rows: entries } = await transaction.query<CrmEntry>(
    `SELECT id, owner_user_id AS owner, phone, source_contact_id AS contact FROM crm_contacts
     ORDER BY created_at, id`,
  );
  const byId = new Map(people.map((person) => [person.id, person]));
  const accountsOf = new Map<string, Set<string>>();
  for (const { owner, accountId } of people) {
    accountsOf.set(owner, (accountsOf.get(owner) ?? new Set()).add(accountId));
  }
  const leftBy = ({ owner, phone, contact }: CrmEntry): Person | undefined => {
    const number = numberOf(phone);
    if (!number) return undefined;
    const source = byId.get(contact)?.owner === owner ? byId.get(contact) : undefined;
    const known = [...(accountsOf.get(owner) ?? [])].flatMap((id) => holders.get(keyOf(id, number)) ?? []);
    const present = known.filter((person) => numberOf(person.phone) === number);
    // Nobody is two contacts of one account: there, the number has passed to somebody else.
    if (present.some((one) => one === source || one.accountId !== source?.accountId)) return undefined;
    return source ?? known[0];
  };
  const moved = entries.flatMap((entry) => {
    const phone = leftBy(entry)?.phone;
    return phone && numberOf(phone) ? [{ ...entry, phone }] : [];
  });
  const areMoved = new Set(moved.map(({ id }) => id));
  const personOf = ({ owner, phone }: CrmEntry) => `${owner} ${numberOf(phone)}`;
  const listed = new Set(entries.filter(({ id }) => !areMoved.has(id)).map(personOf));
  // Two may have each other's number.
  for (const { id } of moved) await updateRow(transaction, 'crm_contacts', id, { phone: id });
  for (const entry of moved) {
    // Who was added again under the new number is in the list twice.
    if (listed.has(personOf(entry))) {
      await transaction.query('DELETE FROM crm_contacts WHERE id = $1', [entry.id]);
    } else {
      await updateRow(transaction, 'crm_contacts', entry.id, { phone: entry.phone });
    }
    listed.add(personOf(entry));
  }
}
