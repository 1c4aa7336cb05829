import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { salesCreateSchema } from '../../../shared/crm/customer-sales.ts';
import type { Conversation } from '../../../shared/types.ts';
import { type AccessRow, type AccessWorld, buildAccessWorld } from '../../../test/builders/access-world.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { deleteAccountRecords } from '../../db/accounts/account-removal-rows.ts';
import { customerSales } from '../../db/crm/customer-sales-repository.ts';
import type { Database } from '../../db/engine/database.ts';
import { Repository } from '../../db/repository.ts';
import { CustomerBook, watchedTables } from './customer-book.ts';

const database = await testDatabase();
const needs = { database, now: () => Date.now() };
const since = new Date(Date.now() - 7 * 86_400_000).toISOString();

/** Everything in the book, however it came there. */
async function contentOf(book: CustomerBook) {
  const customers = await book.open(since);
  const texts = (rows: readonly object[]) => rows.map((row) => JSON.stringify(row)).sort();
  const parts = customers.map(({ records: { facts, today, ...others } }) => {
    const lists = Object.entries({
      ...facts,
      today: today.conversations,
      documents: today.documents,
      ...others,
    });
    return Object.fromEntries(lists.map(([name, rows]) => [name, texts(rows)]));
  });
  return parts.sort((a, b) => (JSON.stringify(a) < JSON.stringify(b) ? -1 : 1));
}

/** Checks that a book that has followed every commit says the same as one that is begun now. */
function followOwner(owner: string) {
  const followed = new CustomerBook(needs, { owner, accountId: null });
  return async (what: string) => {
    const anew = new CustomerBook(needs, { owner, accountId: null });
    const content = await contentOf(anew);
    anew.close();
    expect([what, await contentOf(followed)]).toEqual([what, content]);
    return content.length;
  };
}

async function buildCustomer(accountId: string) {
  const contact = { accountId, providerContactId: randomUUID(), phone: randomPhone() };
  return buildConversation(database, await buildContact(database, contact));
}

async function recordSale({ id, accountId, contactId }: Conversation) {
  const { rows } = await database.query<{ customer: string; owner: string }>(
    `SELECT p.customer_id AS customer, a.owner_user_id AS owner
     FROM contacts p JOIN channel_accounts a ON a.id = p.account_id WHERE p.id = $1`,
    [contactId],
  );
  const { customer = '', owner = '' } = rows[0] ?? {};
  const won = { kind: 'outcome', outcome: 'won', occurredAt: '2026-01-05T09:00:00Z' };
  const place = { accountId, conversationId: id, requestId: randomUUID() };
  await customerSales.createSalesRecord(
    database,
    owner,
    customer,
    salesCreateSchema.parse({ ...won, ...place }),
  );
}

test('watches every table that it reads', async () => {
  const account = await buildAccount(database);
  await recordSale(await buildCustomer(account.id));
  const read = new Set<string>();
  const noting: Database = {
    kind: database.kind,
    query(text, params) {
      for (const [, table = ''] of text.matchAll(/\b(?:FROM|JOIN)\s+(?!LATERAL\b)(\w+)/gi)) read.add(table);
      return database.query(text, params);
    },
    exec: (text) => database.exec(text),
    transaction: (body) => database.transaction(body),
    close: () => database.close(),
  };
  const book = new CustomerBook(
    { ...needs, database: noting },
    { owner: account.ownerUserId ?? '', accountId: null },
  );
  expect(await book.open(since)).toHaveLength(1);
  // Whose an account is stays as it is, and its customers go with it.
  read.delete('channel_accounts');
  expect([...read].sort()).toEqual([...watchedTables].sort());
});

const folder = join(import.meta.dirname, '../../../test/route-access');

test.each(readdirSync(folder))('follows what the routes of %s write', async (file) => {
  const world = await buildAccessWorld(database);
  const table: { rows: (world: AccessWorld) => Promise<AccessRow[]> } = await import(join(folder, file));
  const check = followOwner(world.owner);
  expect(await check('nothing yet')).toBeGreaterThan(0);
  for (const [method, path, given] of await table.rows(world)) {
    if (method === 'GET') continue;
    const body = typeof given === 'function' ? await given() : given;
    if (body instanceof File) continue;
    await world.ask(method, path, body);
    await check(`${method} ${path}`);
  }
});

test('follows a message from its arrival until its chat and its account are gone, and a number that is corrected', async () => {
  const repository = new Repository(database);
  const account = await buildAccount(database);
  const owner = account.ownerUserId ?? '';
  const check = followOwner(owner);
  expect(await check('an empty account')).toBe(0);

  const phone = randomPhone();
  const given = { accountId: account.id, providerContactId: randomUUID(), phone };
  const contact = await buildContact(database, given);
  const chat = await buildConversation(database, contact);
  expect(await check('a new chat')).toBe(1);
  await buildMessage(database, chat, { body: 'What is the price?' });
  await check('a message');
  const sent = await buildMessage(database, chat, { direction: 'outbound', status: 'sent' });
  await repository.updateMessageStatus(sent.id, 'failed');
  await check('a message that failed');

  // The old number stays a customer, who once wrote in this chat.
  const corrected = randomPhone();
  await buildContact(database, { ...given, phone: corrected });
  await buildMessage(database, chat);
  expect(await check('another number')).toBe(1);
  await buildConversation(database, await buildContact(database, { accountId: account.id, phone }));
  expect(await check('the old number writes itself')).toBe(1);

  await repository.removeConversationRecord(owner, chat.id);
  await check('no chat');
  await database.transaction((transaction) => deleteAccountRecords(transaction, owner, account.id));
  expect(await check('no account')).toBe(0);
});

test('follows each statement of a commit, also one that names nobody beside one that does', async () => {
  const account = await buildAccount(database);
  const [maria, ben] = await Promise.all([1, 2].map(() => buildCustomer(account.id)));
  const check = followOwner(account.ownerUserId ?? '');
  expect(await check('two customers')).toBe(2);
  await database.transaction(async (transaction) => {
    await transaction.query('UPDATE contacts SET alias = $2 WHERE id = $1', [maria?.contactId, 'Maria']);
    await transaction.query('UPDATE contacts SET company = $2 WHERE account_id = $1', [
      account.id,
      'Both Ltd',
    ]);
  });
  await check('an alias and a company');
  await database.transaction(async (transaction) => {
    await transaction.query('UPDATE contacts SET alias = $2 WHERE id = $1', [maria?.contactId, 'Mary']);
    await transaction.query('UPDATE contacts SET alias = $2 WHERE phone = $1', [ben?.contactPhone, 'Ben']);
  });
  await check('somebody by the number');
  await database.query('UPDATE contacts SET alias = $3 WHERE account_id = $1 AND id <> $2', [
    account.id,
    maria?.contactId,
    'Other',
  ]);
  await check('everybody but one');
  const opening = database.kind === 'mysql' ? '/* everybody */' : 'WITH everybody AS (SELECT 1)';
  await database.query(`${opening} UPDATE contacts SET alias = 'All'`);
  await check('a statement that begins otherwise');
});

test('follows a message that is revoked after its chat was removed', async () => {
  const repository = new Repository(database);
  const account = await buildAccount(database);
  const owner = account.ownerUserId ?? '';
  const chat = await buildCustomer(account.id);
  const message = await buildMessage(database, chat, { direction: 'outbound', status: 'sent' });
  await repository.changeConversationList(owner, chat.id, 'hide');
  expect(await repository.removeConversationRecord(owner, chat.id)).toBe(true);
  const check = followOwner(owner);
  expect(await check('no chat')).toBe(1);
  await repository.markMessageRevoked(message.id);
  await check('revoked');
});

test('reads only those again whom a commit concerns', async () => {
  const repository = new Repository(database);
  const [account, other] = [await buildAccount(database), await buildAccount(database)];
  const owner = account.ownerUserId ?? '';
  const [chat, untouched] = [await buildCustomer(account.id), await buildCustomer(account.id)];
  const stranger = await buildCustomer(other.id);
  const book = new CustomerBook(needs, { owner, accountId: null });
  const partOf = async ({ contactId }: typeof chat) =>
    (await book.open(since)).find(({ records }) => records.contacts.some(({ id }) => id === contactId));
  const before = await partOf(untouched);
  expect(before).toBeDefined();
  const jid = chat.providerConversationId;
  const steps: Record<string, () => Promise<unknown>> = {
    'a picture': () => repository.saveAvatarCache(owner, account.id, jid, 'picture'),
    'a send that failed': async () => {
      const sent = await buildMessage(database, chat, { direction: 'outbound', status: 'sent' });
      await book.open(since);
      await repository.updateMessageStatus(sent.id, 'failed');
    },
    'a new customer': () => buildCustomer(account.id),
    'a recorded sale': () => recordSale(chat),
    "another owner's alias": () =>
      repository.updateContactAlias(other.ownerUserId ?? '', stranger.contactId, 'Stranger'),
    'a write that was undone': () =>
      database
        .transaction(async (transaction) => {
          await transaction.query('DELETE FROM contacts WHERE account_id = $1', [randomUUID()]);
          throw new Error('undone');
        })
        .catch(() => {}),
  };
  for (const [what, step] of Object.entries(steps)) {
    await step();
    expect([what, (await partOf(untouched)) === before]).toEqual([what, true]);
  }
  book.close();
});

test('begins the book of one account with what is known of all, and follows it by itself', async () => {
  const account = await buildAccount(database);
  const owner = account.ownerUserId ?? '';
  const { id: second } = await buildAccount(database, { ownerUserId: owner });
  const chats = [
    await buildCustomer(account.id),
    await buildCustomer(second),
    await buildCustomer(account.id),
  ];
  const phone = chats[0]?.contactPhone ?? '';
  await buildContact(database, { accountId: second, phone });
  for (const chat of chats) await buildMessage(database, chat);

  const all = new CustomerBook(needs, { owner, accountId: null });
  expect(await all.open(since)).toHaveLength(3);
  for (const [accountId, count] of [
    [account.id, 2],
    [second, 2],
  ] as const) {
    const begun = new CustomerBook(needs, { owner, accountId }, all);
    for (const chat of [undefined, ...chats]) {
      if (chat) await buildMessage(database, chat, { body: 'What is the price?' });
      const anew = new CustomerBook(needs, { owner, accountId });
      const content = await contentOf(begun);
      expect(content).toHaveLength(count);
      expect(content).toEqual(await contentOf(anew));
      anew.close();
    }
    begun.close();
  }
  all.close();
});
