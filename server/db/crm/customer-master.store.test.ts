/*
 * Checks how contacts are joined to customers by phone number, and how messages and quotations
 * become follow-up facts. The tests share one database, which is reset to a single account before
 * each of them. They write rows through small helpers, run the code under test in transactions,
 * and compare what the tables hold afterwards. Times are fixed minutes of one hour, so the
 * expected rows can be written out exactly.
 */
import { beforeEach, expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { linkCustomer } from './customer-master.ts';
import { recordMessageFact, recordQuoteFact } from './followup-facts.ts';

const phone = '+8613800138000';
/**
 * Takes a single digit: at(5) is 08:05, while at(10) would give the invalid 08:010.
 */
const at = (minute: number) => `2024-05-01T08:0${minute}:00.000Z`;

const database = await testDatabase();

beforeEach(async () => {
  await database.query('DELETE FROM channel_accounts');
  await database.query('DELETE FROM customers');
  await insert('channel_accounts', {
    id: 'account',
    name: 'account',
    provider: 'whatsapp_web',
    status: 'connected',
    lead_types_json: '[]',
    created_at: at(0),
    updated_at: at(0),
  });
});

test('contacts of one phone are one customer, named by the contact seen last', async () => {
  // Neither contact is given a last_seen_at, so updated_at stands in for it: minute 5 here against
  // minute 0 for the second, which lets this one name the customer.
  await insert('contacts', {
    ...contact('first', '+86 138-0013-8000'),
    display_name: 'anna_1990',
    alias: 'Anna',
    origin: 'inbound_message',
    updated_at: at(5),
  });
  // The name is as long as readContacts lets a name be, and must come back whole among the
  // aliases. The company counts although this contact was seen earlier, since the other has none.
  await insert('contacts', {
    ...contact('second', phone),
    display_name: '安'.repeat(255),
    company: 'Acme',
    origin: 'manual',
    created_at: at(1),
  });

  // Both find no customer, where the engine lets them run at once.
  const ids = await Promise.all([link('first'), link('second')]);
  // The same row must result whichever link finishes first. Its source and first_seen_at come from
  // the contact created at minute 0, not from the one of minute 1.
  const customer = {
    id: ids[0],
    phone_e164: phone,
    name: 'Anna',
    company: 'Acme',
    aliases_json: JSON.stringify(['anna_1990', '安'.repeat(255)]),
    first_seen_at: at(0),
    last_seen_at: at(5),
    created_source: 'chat',
  };
  expect(ids[1]).toBe(ids[0]);
  expect(await rows('SELECT * FROM customers')).toEqual([customer]);

  // Minute 6 is later than the customer's minute 5, so this contact now gives the name and 'Anna'
  // joins the aliases. Capitals sort before small letters, which puts it ahead of 'anna_1990'.
  await change('contacts', 'second', { display_name: 'Anna Li', last_seen_at: at(6) });
  await link('second');
  expect(await rows('SELECT * FROM customers')).toEqual([
    {
      ...customer,
      name: 'Anna Li',
      aliases_json: JSON.stringify(['Anna', 'anna_1990', '安'.repeat(255)]),
      last_seen_at: at(6),
    },
  ]);
});

test('somebody new who writes to many accounts at once is one customer, and no message is refused', async () => {
  const accounts = await Promise.all(Array.from({ length: 12 }, () => buildAccount(database)));
  // The accounts run side by side, the two messages of one account in turn. 12 accounts with 2
  // messages each make the 24 facts expected below.
  await Promise.all(
    accounts.map(async ({ id: accountId }) => {
      const chat = await buildConversation(database, await buildContact(database, { accountId, phone }));
      await buildMessage(database, chat);
      await buildMessage(database, chat);
    }),
  );
  expect(await rows('SELECT phone_e164 FROM customers')).toEqual([{ phone_e164: phone }]);
  expect(await rows('SELECT id FROM followup_events')).toHaveLength(24);
});

test('a contact without a usable phone waits, and leaves its customer when it loses the phone', async () => {
  const pending = 'SELECT raw_phone, reason, created_at FROM customer_identity_pending';
  await insert('contacts', contact('anna', '12345'));
  expect(await link('anna')).toBeNull();
  const [first] = await rows(pending);
  expect(first).toMatchObject({ raw_phone: '12345', reason: '号码不能规范化为含国家码的 E.164 格式' });

  await change('contacts', 'anna', { phone: null });
  expect(await link('anna')).toBeNull();
  // The upsert finds the pending row by its contact and replaces phone and reason, but created_at
  // still tells when the contact began to wait.
  expect(await rows(pending)).toEqual([{ ...first, raw_phone: null, reason: '号码缺失' }]);

  await change('contacts', 'anna', { phone });
  const id = await link('anna');
  expect(await rows('SELECT customer_id FROM contacts')).toEqual([{ customer_id: id }]);
  expect(await rows(pending)).toEqual([]);

  await change('contacts', 'anna', { phone: null });
  await link('anna');
  expect(await rows('SELECT customer_id FROM contacts')).toEqual([{ customer_id: null }]);
  // Only the link is cleared: the customer's row outlives its last contact.
  expect(await rows('SELECT id FROM customers')).toEqual([{ id }]);
  expect(await link('nobody')).toBeNull();
});

test('each message and quotation that reached the other side is one fact, until its send fails', async () => {
  await insert('contacts', contact('anna', phone));
  await insert('conversations', {
    id: 'chat',
    account_id: 'account',
    contact_id: 'anna',
    provider_conversation_id: 'anna',
    created_at: at(0),
    updated_at: at(0),
  });
  await insert('messages', { ...message('question', 'inbound'), occurred_at: at(1) });
  await insert('messages', { ...message('export', 'inbound'), imported: true });
  await insert('messages', { ...message('answer', 'outbound'), occurred_at: at(2) });
  await insert('workbench_documents', quotation);
  // Tries the id as a message and as the message that carried the quotation, then gives all facts
  // as lines of key, time and chat. A null chat joins as an empty string, which leaves a space at
  // the end.
  const record = async (id: string) => {
    await database.transaction((transaction) => recordMessageFact(transaction, id));
    await database.transaction((transaction) => recordQuoteFact(transaction, 'quote', id));
    const facts = 'SELECT source_key, occurred_at, conversation_id FROM followup_events ORDER BY source_key';
    return (await rows(facts)).map((row) => Object.values(row).join(' '));
  };

  const question = `inbound:question ${at(1)} chat`;
  // The repeated 'question' must add nothing. 'export' is imported, 'answer' has no provider id
  // yet and 'nothing' has no row, so none of these leaves a fact.
  for (const id of ['question', 'question', 'export', 'answer', 'nothing']) await record(id);
  expect(await record('answer')).toEqual([question]);

  await change('messages', 'answer', { provider_message_id: 'wamid.1', sent_at: at(3) });
  // Both facts carry the message's occurred_at, minute 2, and not its sent_at, minute 3.
  const sent = [question, `outbound:answer ${at(2)} chat`, `quote:quote:answer ${at(2)} chat`];
  expect(await record('answer')).toEqual(sent);
  expect(await rows('SELECT last_seen_at FROM customers')).toEqual([{ last_seen_at: at(2) }]);
  await change('messages', 'answer', { status: 'read', sent_at: at(4) });
  expect(await record('answer')).toEqual(sent);

  await change('messages', 'answer', { status: 'failed' });
  expect(await record('answer')).toEqual([question]);

  // The chat was removed from the list, which keeps the messages.
  await database.query("DELETE FROM conversations WHERE id = 'chat'");
  await change('messages', 'answer', { status: 'sent' });
  // Without the chat, the resent answer brings back the quotation's fact but not its own. The
  // question's fact stays and loses its conversation.
  expect(await record('answer')).toEqual([`inbound:question ${at(1)} `, `quote:quote:answer ${at(2)} `]);
});

type Values = Record<string, string | number | boolean | null>;

const contact = (id: string, number: string | null) => ({
  id,
  account_id: 'account',
  provider_contact_id: id,
  display_name: '',
  phone: number,
  source: 'whatsapp_web',
  created_at: at(0),
  updated_at: at(0),
});

const message = (id: string, direction: string) => ({
  id,
  account_id: 'account',
  conversation_id: 'chat',
  direction,
  message_type: 'text',
  body: '',
  status: 'accepted',
  occurred_at: at(0),
  created_at: at(0),
});

const quotation = {
  id: 'quote',
  owner_user_id: 'owner',
  type: 'QUOTATION',
  number: 'Q-20240501-001',
  revision: 1,
  root_id: 'quote',
  quote_id: 'quote',
  contact_id: 'anna',
  conversation_id: 'chat',
  account_id: 'account',
  payload_json: '{}',
  private_json: '{}',
  status: 'sent',
  created_at: at(0),
};

/**
 * Each call opens its own transaction, so two calls at once meet as separate writers.
 */
function link(contactId: string): Promise<string | null> {
  return database.transaction((transaction) => linkCustomer(transaction, contactId));
}

async function rows(text: string) {
  return (await database.query(text)).rows;
}

function insert(table: string, row: Values): Promise<void> {
  return insertIfAbsent(database, table, columns(row));
}

async function change(table: string, id: string, row: Values): Promise<void> {
  // $1 is the id, so the first column takes $2. The values below follow in the same order, because
  // columns() keeps the order of the keys.
  const names = Object.keys(row).map((name, index) => `${name} = $${index + 2}`);
  await database.query(`UPDATE ${table} SET ${names.join(', ')} WHERE id = $1`, [
    id,
    ...Object.values(columns(row)),
  ]);
}

/**
 * Converts times by the ending of the column's name, so a new time column needs no change here.
 * Null passes through, as String(null) would be no time.
 */
function columns(row: Values) {
  const entries = Object.entries(row).map(([name, value]) => {
    return [name, name.endsWith('_at') && value !== null ? databaseTimestamp(String(value)) : value] as const;
  });
  return Object.fromEntries(entries);
}
