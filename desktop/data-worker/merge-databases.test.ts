import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { deleteAccountRecords } from '../../server/db/accounts/account-removal-rows.ts';
import { contacts } from '../../server/db/contacts/contacts.ts';
import { hiddenAddresses } from '../../server/db/contacts/hidden-addresses.ts';
import { conversationLists } from '../../server/db/conversations/conversation-lists.ts';
import { customerReads } from '../../server/db/crm/customer-repository.ts';
import { insertIfAbsent } from '../../server/db/engine/conditional-writes.ts';
import type { Database } from '../../server/db/engine/database.ts';
import { migrate } from '../../server/db/migrations/migrate.ts';
import { openDatabase } from '../../server/db/open-database.ts';
import { buildAccount } from '../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { readTables, writeTables } from '../../test/builders/copied-tables.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import {
  buildRequirementRecord,
  buildRequirementRevisions,
} from '../../test/builders/requirement-history.ts';
import { buildSalesRecord, buildSalesRevisions } from '../../test/builders/sales-history.ts';
import { mergeDatabases } from './merge-databases.ts';
import { validateRequirementHistory } from './validate-copy.ts';

const [live, backup] = await Promise.all([openCopy(), openCopy()]);
const chat = await buildChat(live);
const original = await readTables(live);

/** Both sides begin with the same chat, as live data and its backup do. */
beforeEach(async () => {
  for (const database of [live, backup]) await writeTables(database, original);
});

const none = { sales: 0, requirements: 0 };

async function mergeBackup() {
  const { imported, newAccounts, omitted } = await mergeDatabases(backup, live);
  return { importedConversations: imported.size, newAccounts, omitted };
}

async function openCopy(): Promise<Database> {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-merge-'));
  const database = await openDatabase({
    databaseClient: 'embedded',
    embeddedDbPath: join(folder, 'database'),
  });
  afterAll(async () => {
    await database.close();
    rmSync(folder, { recursive: true });
  });
  await writeTables(database, {});
  return database;
}

/** A chat with a customer, and what the user and the models have made of it. */
async function buildChat(database: Database) {
  const account = await buildAccount(database, { ownerUserId: 'owner', phone: '+8613800138000' });
  const contact = await buildContact(database, { accountId: account.id });
  const conversation = await buildConversation(database, contact);
  const message = await buildMessage(database, conversation, { body: 'Steel valve' });
  const created_at = '2026-01-05T09:00:00.000Z';
  const times = { created_at, updated_at: created_at };
  const place = { account_id: account.id, conversation_id: conversation.id };
  const scope = { owner_user_id: 'owner', customer_id: contact.customerId ?? '', ...place };

  const quotation = {
    ...place,
    owner_user_id: 'owner',
    contact_id: contact.id,
    type: 'QUOTATION',
    created_at,
  };
  const content = { payload_json: '{}', private_json: '{}', status: 'sent', root_id: 'quote-1' };
  const sale = buildSalesRecord({ ...scope, quote_id: 'quote-2' });
  const requirement = buildRequirementRecord(scope);
  const model = { id: 'model', name: 'Model', kind: 'openai', model: 'small', api_key_cipher: 'sealed' };
  const translation = {
    message_id: message.id,
    target_language: 'zh-CN',
    translated_text: '钢阀',
    model: 'small',
  };
  const ofModel = { profile_id: 'model', trigger_type: 'auto', status: 'translated', prompt_version: '1' };
  const explanation = { question: '要钢阀', subtext: '', caution: '', model: 'small', provider_id: 'model' };
  const receptionPlace = { accountId: account.id, conversationId: conversation.id };
  const intent = { summary: '', buying_intent: 'high', risk_level: 'low', next_action: '' };
  for (const [table, row] of [
    [
      'workbench_documents',
      { ...quotation, ...content, id: 'quote-1', quote_id: 'quote-1', number: 'Q-1', revision: 1 },
    ],
    [
      'workbench_documents',
      {
        ...quotation,
        ...content,
        id: 'quote-2',
        quote_id: 'quote-2',
        number: 'Q-2',
        revision: 2,
        parent_id: 'quote-1',
      },
    ],
    [
      'workbench_document_sequences',
      { owner_user_id: 'owner', type: 'QUOTATION', issue_date: '2026-01-05', sequence: 2 },
    ],
    ['customer_sales_records', { ...sale }],
    ...buildSalesRevisions(sale).map((revision) => ['customer_sales_revisions', { ...revision }] as const),
    ['customer_requirements', { ...requirement, created_at }],
    ...buildRequirementRevisions(requirement, [{ value: 'Valve', message }]).map(
      (revision) => ['customer_requirement_revisions', { ...revision }] as const,
    ),
    ['ai_provider_profiles', { ...model, ...times }],
    ['translations', { ...translation, ...ofModel, ...times, id: 'translation' }],
    [
      'ai_message_explanations',
      { ...explanation, id: 'explanation', owner_user_id: 'owner', message_id: message.id, created_at },
    ],
    [
      'conversation_analyses',
      {
        ...place,
        ...intent,
        id: 'analysis',
        status: 'ready',
        generated_at: created_at,
        updated_at: created_at,
      },
    ],
    [
      'workbench_client_tasks',
      {
        id: 'task',
        owner_user_id: 'owner',
        contact_id: contact.id,
        conversation_id: conversation.id,
        text: 'Call',
        created_at,
      },
    ],
    [
      'reception_conversations',
      {
        id: conversation.id,
        owner_id: 'owner',
        account_id: account.id,
        data_json: JSON.stringify({ ...receptionPlace, paused: true, pendingIds: [message.id] }),
      },
    ],
    [
      'reception_jobs',
      {
        ...place,
        id: 'job',
        owner_id: 'owner',
        status: 'sent',
        updated_at: created_at,
        data_json: JSON.stringify({ ...receptionPlace, messageIds: [message.id] }),
      },
    ],
  ] as const) {
    await insertIfAbsent(database, table, row);
  }
  return { account, contact, conversation, message };
}

test('last week’s backup of the same data changes nothing, whatever has happened since', async () => {
  await buildMessage(live, chat.conversation, { body: 'And pumps?' });
  const corrected = { phone: randomPhone(), company: '' };
  await contacts.updateContactDetails(live, 'owner', chat.contact.id, corrected);
  // The old number is somebody else's, who has a chat of his own.
  const { accountId, providerContactId, phone, source } = chat.contact;
  const given = {
    accountId,
    providerContactId,
    phone,
    source,
    displayName: 'Ben',
    origin: 'manual',
  } as const;
  await buildConversation(live, await contacts.upsertContact(live, given));
  await live.exec(`
    UPDATE messages SET revoked_at = occurred_at, body = '你撤回了一条消息' WHERE id = '${chat.message.id}';
    UPDATE workbench_documents SET status = 'void' WHERE id = 'quote-2';
    UPDATE workbench_document_sequences SET sequence = 12`);
  const before = await readTables(live);
  expect(await mergeBackup()).toEqual({ importedConversations: 0, newAccounts: 0, omitted: none });
  expect(await readTables(live)).toEqual(before);
});

test('a sale comes back though its quotation remembers revisions that the tables have lost', async () => {
  // An earlier merge or restore knew of them.
  await live.exec(`${removeSale}; UPDATE workbench_documents SET revisions_given = 3 WHERE id = 'quote-1'`);
  expect(await mergeBackup()).toMatchObject({ omitted: none });
  const { customer_sales_records, workbench_documents } = await readTables(live);
  expect(customer_sales_records).toEqual(original.customer_sales_records);
  expect(workbench_documents).toMatchObject([{ revisions_given: 3 }, { revisions_given: null }]);
});

test('a backup from before two numbers were corrected, one to what the other was, changes nothing', async () => {
  const { contact, conversation } = chat;
  const other = await buildContact(live, { accountId: contact.accountId });
  await writeTables(backup, await readTables(live));
  const correct = (contactId: string, to: string) =>
    contacts.updateContactDetails(live, 'owner', contactId, { phone: to, company: '' });
  await correct(contact.id, randomPhone());
  await correct(other.id, contact.phone);
  const { providerContactId } = contact;
  const { id: newChat } = await buildConversation(live, { ...other, providerContactId });
  expect(newChat).not.toBe(conversation.id);
  const before = await readTables(live);
  expect(await mergeBackup()).toEqual({ importedConversations: 0, newAccounts: 0, omitted: none });
  expect(await readTables(live)).toEqual(before);
});

test('a conversation that was removed for good comes back with all that it had', async () => {
  const { id } = chat.conversation;
  const { occurredAt } = await buildMessage(live, chat.conversation, { body: 'And pumps?' });
  // The user had the message explained anew.
  await live.exec(`UPDATE ai_message_explanations SET id = 'explained-anew'`);
  const before = await readTables(live);
  await conversationLists.changeConversationList(live, 'owner', id, 'hide');
  expect(await conversationLists.removeConversationRecord(live, 'owner', id)).toBe(true);

  expect(await mergeBackup()).toEqual({ importedConversations: 1, newAccounts: 0, omitted: none });
  const [conversation] = original.conversations ?? [];
  expect(await readTables(live)).toEqual({
    ...before,
    messages: before.messages?.map((message) => ({ ...message, local_unread: false })),
    conversations: [{ ...conversation, last_message_at: occurredAt }],
    conversation_history_links: [expect.objectContaining({ id })],
    followup_events: before.followup_events?.map((event) => ({ ...event, conversation_id: null })),
  });
});

test.each(['somebody else’s', 'nobody’s'])(
  'a note on a person whose old number is %s now comes to that person',
  async (whose) => {
    const { accountId, customerId, id, phone, source } = chat.contact;
    await contacts.updateContactDetails(live, 'owner', id, { phone: randomPhone(), company: '' });
    if (whose === 'somebody else’s') {
      await contacts.upsertContact(live, { accountId, phone, source, displayName: 'Ben', origin: 'manual' });
    }
    await customerReads.addManualFollowup(backup, 'owner', {
      customerId: customerId ?? '',
      accountId,
      conversationId: null,
      kind: 'manual_note',
      result: 'Pays 30 % less',
      occurredAt: '2026-01-05T09:00:00.000Z',
    });
    await mergeBackup();
    const { followup_events, contacts: people } = await readTables(live);
    const maria = people?.find((contact) => contact.id === id);
    expect(followup_events?.find(({ kind }) => kind === 'manual_note')).toMatchObject({
      customer_id: maria?.customer_id,
    });
  },
);

test('what an older program left under the number that a person had comes to that person', async () => {
  const { accountId, customerId, id } = chat.contact;
  const occurredAt = '2026-01-05T09:00:00.000Z';
  const call = { customerId: customerId ?? '', accountId, conversationId: null, occurredAt };
  await customerReads.addManualFollowup(backup, 'owner', { ...call, kind: 'call', result: 'Likes blue' });
  await backup.query('UPDATE contacts SET phone = $2, customer_id = NULL WHERE id = $1', [id, randomPhone()]);
  await contacts.syncCustomerIdentity(backup, id);
  await backup.exec(`DELETE FROM schema_migrations WHERE name = 'corrected_numbers'`);
  // As whenever a backup is opened.
  await migrate(backup);
  await writeTables(live, {});
  await mergeBackup();
  const { followup_events, contacts: people } = await readTables(live);
  const { customer_id } = people?.[0] ?? {};
  expect(customer_id).not.toBe(customerId);
  expect(followup_events).toMatchObject([{ customer_id }, { customer_id }]);
});

test('a person is the same under their id, else under their present number, and by an earlier one only then', async () => {
  const { contact, account, conversation } = chat;
  const present = randomPhone();
  const correct = (database: Database, phone: string) =>
    contacts.updateContactDetails(database, 'owner', contact.id, { phone, company: '' });
  // A typing error that was taken back here, before the number's real owner wrote.
  await correct(backup, present);
  await buildConversation(live, await buildContact(live, { accountId: account.id, phone: present }));
  const before = await readTables(live);
  expect(await mergeBackup()).toEqual({ importedConversations: 0, newAccounts: 0, omitted: none });
  expect(await readTables(live)).toEqual(before);

  await live.transaction((transaction) => deleteAccountRecords(transaction, 'owner', account.id));
  const { id: accountId } = await buildAccount(live, { ownerUserId: 'owner', phone: account.phone });
  const stranger = await buildContact(live, { accountId, phone: contact.phone });
  const { id: strangersChat } = await buildConversation(live, stranger);
  const known = await buildContact(live, { accountId, phone: present });
  expect(await mergeBackup()).toMatchObject({ importedConversations: 1 });
  const { conversations } = await readTables(live);
  expect(new Map(conversations?.map(({ id, contact_id }) => [id, contact_id]))).toEqual(
    new Map([
      [strangersChat, stranger.id],
      [conversation.id, known.id],
    ]),
  );
  expect(conversations?.find(({ id }) => id === conversation.id)).toMatchObject({
    provider_conversation_id: `former:${conversation.id}`,
  });
});

test.each(['first', 'second'])(
  'a person’s %s number that has passed to another one in a later backup is corrected before it is merged',
  async (which) => {
    const { id, accountId, source } = chat.contact;
    const correct = (database: Database, phone: string) =>
      contacts.updateContactDetails(database, 'owner', id, { phone, company: '' });
    const phone = which === 'first' ? chat.contact.phone : randomPhone();
    if (which === 'second') for (const database of [live, backup]) await correct(database, phone);
    const present = randomPhone();
    await correct(backup, present);
    const ben = { accountId, phone, source, displayName: 'Ben', origin: 'manual' } as const;
    const { id: bensId } = await contacts.upsertContact(backup, ben);
    await expect(mergeBackup()).rejects.toThrow(`备份中 ${phone} 已经属于另一位联系人`);
    await correct(live, present);
    await mergeBackup();
    expect(await contacts.getContactByAccountPhone(live, accountId, phone)).toMatchObject({
      id: bensId,
      displayName: 'Ben',
    });
  },
);

test.each(['hidden there', 'hidden here', 'hidden on both'])(
  'who hides their number is one person after the merge, whoever was told it: %s',
  async (where) => {
    const { accountId } = chat.contact;
    const phone = randomPhone();
    const isKnown = where !== 'hidden on both';
    const write = async (database: Database, providerContactId: string, told: string | null) => {
      const given = {
        accountId,
        providerContactId,
        displayName: 'Ana',
        phone: told,
        source: 'meta',
      } as const;
      const conversation = await buildConversation(database, await contacts.upsertContact(database, given));
      await buildMessage(database, conversation, {
        body: 'Hola',
        providerMessageId: isKnown ? 'same' : providerContactId,
      });
    };
    const tell = async (database: Database) => {
      await hiddenAddresses.noteNumberBehind(database, accountId, 'ES.1', phone);
      await write(database, phone.slice(1), phone);
    };
    await write(where === 'hidden here' ? live : backup, 'ES.1', null);
    if (isKnown) await tell(where === 'hidden here' ? backup : live);
    else await write(live, 'ES.2', null);

    await mergeBackup();
    const { contacts: people = [], conversations = [], messages = [] } = await readTables(live);
    const others = (rows: readonly object[]) => rows.length - 1;
    expect([people, conversations].map(others)).toEqual(isKnown ? [1, 1] : [2, 2]);
    expect(others(messages)).toBe(isKnown ? 1 : 2);
    const anas = people.filter(({ display_name }) => display_name === 'Ana');
    expect(anas.map(({ phone: number }) => number)).toEqual(isKnown ? [phone] : [null, null]);
  },
);

test('who hides a new number is not taken for the next owner of the old one, which the backup knows as theirs', async () => {
  const { accountId } = chat.contact;
  const phone = randomPhone();
  const given = { accountId, displayName: 'Ana', source: 'meta' } as const;
  await hiddenAddresses.noteNumberBehind(backup, accountId, 'ES.1', phone);
  await contacts.upsertContact(live, { ...given, providerContactId: 'ES.1', phone: null });
  await hiddenAddresses.noteNumberBehind(live, accountId, 'PT.1', phone);
  await contacts.upsertContact(live, { ...given, providerContactId: phone.slice(1), phone });

  await mergeBackup();
  const { contacts: people = [] } = await readTables(live);
  const anas = people.filter(({ display_name }) => display_name === 'Ana');
  expect(anas.map(({ phone: number }) => number).sort()).toEqual([phone, null]);
});

test('a removed chat comes back to its person, also when the number is somebody else’s now', async () => {
  const { contact, conversation, message } = chat;
  await contacts.updateContactDetails(live, 'owner', contact.id, { phone: randomPhone(), company: '' });
  await conversationLists.changeConversationList(live, 'owner', conversation.id, 'hide');
  await conversationLists.removeConversationRecord(live, 'owner', conversation.id);
  const { accountId, providerContactId, phone, source } = contact;
  const given = { accountId, providerContactId, phone, source, origin: 'manual' } as const;
  const newChat = await buildConversation(live, {
    ...(await contacts.upsertContact(live, given)),
    providerContactId,
  });
  expect(newChat.lastMessage).toBeNull();
  await live.exec(removeSale);
  expect(await mergeBackup()).toEqual({ importedConversations: 1, newAccounts: 0, omitted: none });
  const tables = await readTables(live);
  const places = tables.conversations?.map(({ id, contact_id }) => [id, contact_id]);
  expect(new Map(places as [])).toEqual(
    new Map([
      [conversation.id, contact.id],
      [newChat.id, newChat.contactId],
    ]),
  );
  expect(tables).toMatchObject({
    messages: [{ id: message.id, conversation_id: conversation.id }],
    customer_sales_records: [{ conversation_id: conversation.id }],
  });
});

test('the conversations of an account that was linked again come to the new one', async () => {
  const { contact, account, message } = chat;
  await live.transaction((transaction) => deleteAccountRecords(transaction, 'owner', account.id));
  await live.exec('DELETE FROM ai_provider_profiles; UPDATE workbench_document_sequences SET sequence = 1');
  const relinked = await buildAccount(live, { ownerUserId: 'owner', phone: account.phone });
  const known = await buildContact(live, { accountId: relinked.id, phone: contact.phone });

  expect(await mergeBackup()).toEqual({ importedConversations: 1, newAccounts: 0, omitted: none });
  const tables = await readTables(live);
  const inNewPlace = { account_id: relinked.id, contact_id: known.id };
  expect(tables).toMatchObject({
    channel_accounts: [{ id: relinked.id }],
    contacts: [{ id: known.id }],
    conversations: [{ id: chat.conversation.id, ...inNewPlace }],
    messages: [{ id: message.id, account_id: relinked.id }],
    workbench_documents: [
      { id: 'quote-1', ...inNewPlace },
      { id: 'quote-2', ...inNewPlace },
    ],
    workbench_client_tasks: [{ id: 'task', contact_id: known.id }],
    followup_events: [{ account_id: relinked.id, conversation_id: chat.conversation.id }],
    customer_requirements: [{ account_id: relinked.id }],
    customer_sales_records: [{ account_id: relinked.id, quote_id: 'quote-2' }],
    customer_sales_revisions: original.customer_sales_revisions ?? [],
    ai_provider_profiles: [{ id: 'model', enabled: 0, api_key_cipher: null }],
    translations: [{ id: 'translation' }],
    workbench_document_sequences: [{ sequence: 2 }],
    reception_conversations: [{ id: chat.conversation.id, account_id: relinked.id }],
    reception_jobs: [{ id: 'job', account_id: relinked.id }],
  });
  const reception = [...(tables.reception_conversations ?? []), ...(tables.reception_jobs ?? [])];
  const newPlace = { accountId: relinked.id, conversationId: chat.conversation.id };
  expect(reception.map((row) => JSON.parse(String(row.data_json)))).toEqual([
    // A person has taken over, and still has.
    { ...newPlace, paused: true, pendingIds: [] },
    { ...newPlace, messageIds: [message.id] },
  ]);
  await validateRequirementHistory(live);
});

test('what came to an account that was linked again hinders no later backup, and comes from none of them', async () => {
  const { account } = chat;
  await live.transaction((transaction) => deleteAccountRecords(transaction, 'owner', account.id));
  await buildAccount(live, { ownerUserId: 'owner', phone: account.phone });
  await mergeBackup();
  const merged = await readTables(live);
  await writeTables(backup, merged);
  expect(await mergeBackup()).toEqual({ importedConversations: 0, newAccounts: 0, omitted: none });
  expect(await readTables(live)).toEqual(merged);

  // Where it is missing, nothing proves a history whose requests name another account.
  for (const missing of [removeSale, removeRequirement]) {
    await writeTables(live, merged);
    await live.exec(missing);
    await expect(mergeBackup()).rejects.toThrow('request_json 与原始关联');
  }
});

test('a chat that was removed from the new account comes back with the messages of both', async () => {
  const { contact, account, message } = chat;
  await live.transaction((transaction) => deleteAccountRecords(transaction, 'owner', account.id));
  const relinked = await buildAccount(live, { ownerUserId: 'owner', phone: account.phone });
  const known = await buildContact(live, { accountId: relinked.id, phone: contact.phone });
  const { id } = await buildConversation(live, known);
  const newer = await buildMessage(live, { id, accountId: relinked.id }, { body: 'And pumps?' });
  await conversationLists.changeConversationList(live, 'owner', id, 'hide');
  await conversationLists.removeConversationRecord(live, 'owner', id);

  await mergeBackup();
  const { conversations, messages } = await readTables(live);
  expect(conversations).toMatchObject([{ id, last_message_at: newer.occurredAt }]);
  expect(new Map(messages?.map((stored) => [stored.id, stored.conversation_id]))).toEqual(
    new Map([message.id, newer.id].map((stored) => [stored, id])),
  );
  await validateRequirementHistory(live);
});

test.each([
  ['removed', 1],
  ['open', 0],
])(
  'what a message of a chat that is %s has under another id comes to the one that is there',
  async (state, importedConversations) => {
    const { contact, account, message } = chat;
    await live.transaction((transaction) => deleteAccountRecords(transaction, 'owner', account.id));
    const relinked = await buildAccount(live, { ownerUserId: 'owner', phone: account.phone });
    const known = await buildContact(live, { accountId: relinked.id, phone: contact.phone });
    const { id } = await buildConversation(live, known);
    const { providerMessageId, body, occurredAt } = message;
    const same = await buildMessage(
      live,
      { id, accountId: relinked.id },
      { providerMessageId, body, occurredAt },
    );
    if (state === 'removed') {
      await conversationLists.changeConversationList(live, 'owner', id, 'hide');
      await conversationLists.removeConversationRecord(live, 'owner', id);
    } else {
      await backup.exec(removeSale);
    }

    expect(await mergeBackup()).toEqual({ importedConversations, newAccounts: 0, omitted: none });
    const tables = await readTables(live);
    expect(tables).toMatchObject({
      messages: [{ id: same.id }],
      customer_requirements: [{ account_id: relinked.id, conversation_id: id }],
      ...(state === 'removed' && {
        translations: [{ message_id: same.id }],
        ai_message_explanations: [{ message_id: same.id }],
      }),
    });
    await validateRequirementHistory(live);
  },
);

test('a number that was linked twice has two accounts on both sides, and each comes to its own', async () => {
  const { account, contact } = chat;
  const own = { ownerUserId: 'owner', phone: account.phone };
  const link = (database: Database, id: string, day: number) =>
    database.query('UPDATE channel_accounts SET last_connected_at = $2 WHERE id = $1', [
      id,
      `2026-01-0${day}T00:00:00.000Z`,
    ]);
  // Here the old account stands beside the new one; a backup of either day knows it.
  const relinked = await buildAccount(live, own);
  await link(live, relinked.id, 2);
  expect(await mergeBackup()).toEqual({ importedConversations: 0, newAccounts: 0, omitted: none });

  // Another computer's backup has the same customer in the accounts of both days.
  const newest = await buildAccount(backup, own);
  await link(backup, newest.id, 3);
  const known = await buildContact(backup, { accountId: newest.id, phone: contact.phone });
  const { id } = await buildConversation(backup, known);
  await writeTables(live, {});
  const linkedHere = await buildAccount(live, own);
  expect(await mergeBackup()).toEqual({ importedConversations: 2, newAccounts: 1, omitted: none });
  const { conversations } = await readTables(live);
  expect(new Map(conversations?.map((stored) => [stored.id, stored.account_id]))).toEqual(
    new Map([
      [chat.conversation.id, account.id],
      [id, linkedHere.id],
    ]),
  );
});

test('an account that the live data never had arrives logged out', async () => {
  await writeTables(live, {});
  await backup.exec(`UPDATE channel_accounts SET status = 'connected', qr_data_url = 'data:'`);
  expect(await mergeBackup()).toEqual({ importedConversations: 1, newAccounts: 1, omitted: none });
  expect((await readTables(live)).channel_accounts).toEqual([
    { ...original.channel_accounts?.[0], status: 'logged_out', qr_data_url: null },
  ]);
});

test('what was noted of a customer comes with the chat, whatever the number is now, and stays out without it', async () => {
  const { contact, conversation } = chat;
  for (const database of [backup, live]) {
    await contacts.updateContactDetails(database, 'owner', contact.id, { phone: randomPhone(), company: '' });
  }
  await live.exec(`${removeSale}; ${removeRequirement}`);
  expect(await mergeBackup()).toEqual({ importedConversations: 0, newAccounts: 0, omitted: none });
  const { customer_sales_revisions, customer_requirement_revisions } = original;
  expect(await readTables(live)).toMatchObject({ customer_sales_revisions, customer_requirement_revisions });

  await conversationLists.changeConversationList(backup, 'owner', conversation.id, 'hide');
  await conversationLists.removeConversationRecord(backup, 'owner', conversation.id);
  const other = await buildConversation(backup, await buildContact(backup, { accountId: contact.accountId }));
  await writeTables(live, {});
  const omitted = { sales: 1, requirements: 1 };
  expect(await mergeBackup()).toEqual({ importedConversations: 1, newAccounts: 1, omitted });
  expect(await readTables(live)).toMatchObject({
    conversations: [{ id: other.id }],
    customer_sales_records: [],
    customer_requirements: [],
  });
});

const removeConversation = 'DELETE FROM conversations';
const removeSale = 'DELETE FROM customer_sales_revisions; DELETE FROM customer_sales_records';
const removeRequirement = 'DELETE FROM customer_requirement_revisions; DELETE FROM customer_requirements';

test.each<[string, { live?: string; backup?: string }, string | RegExp]>([
  [
    'an account of somebody else',
    { live: `UPDATE channel_accounts SET owner_user_id = 'other'` },
    '账号所有者或身份冲突，当前数据未修改',
  ],
  [
    'an account with another phone',
    { live: `UPDATE channel_accounts SET phone = '+8613900139000'` },
    '账号所有者或身份冲突，当前数据未修改',
  ],
  [
    'a number that another document bears',
    { live: `${removeConversation}; UPDATE workbench_documents SET id = 'other' WHERE id = 'quote-2'` },
    '合并单据编号冲突，请选择覆盖或先处理冲突',
  ],
  [
    'a message that lies in another conversation',
    { live: `${removeConversation}; UPDATE messages SET conversation_id = 'other'` },
    '合并记录编号冲突，请选择覆盖或先处理冲突',
  ],
  [
    'a sale with another note',
    { live: `UPDATE customer_sales_revisions SET note = 'other'` },
    /修订 1 或请求 .* 与本地历史冲突/,
  ],
  [
    'a sale whose quotation has changed',
    { live: `${removeSale}; UPDATE workbench_documents SET status = 'void' WHERE id = 'quote-1'` },
    '报价版本、owner、关联或完整快照与本地不同',
  ],
  [
    'a sale whose quotation is missing',
    { live: `${removeSale}; DELETE FROM workbench_documents` },
    '本地缺少唯一的同版本报价，已有会话不会自动补入来源单据',
  ],
  [
    'a sale whose quotation goes back to itself',
    { live: removeSale, backup: `UPDATE workbench_documents SET parent_id = 'quote-2' WHERE id = 'quote-1'` },
    '报价版本链循环',
  ],
  [
    'a requirement that was given another reason',
    { live: `UPDATE customer_requirement_revisions SET reason = 'other'` },
    '修订 1 或请求编号与本地历史冲突',
  ],
  [
    'a requirement whose message has changed',
    { live: `${removeRequirement}; UPDATE messages SET body = 'Pump'` },
    '目标缺少完全对应的来源消息，已有会话不会自动补入消息',
  ],
  [
    'a requirement whose message was revoked',
    { live: removeRequirement, backup: 'UPDATE messages SET revoked_at = occurred_at' },
    '来源消息已撤回，不能作为正常证据合并，请使用覆盖恢复保留历史',
  ],
])('%s is refused, and nothing is merged', async (_, changes, message) => {
  await live.exec(changes.live ?? '');
  await backup.exec(changes.backup ?? '');
  const before = await readTables(live);
  await expect(mergeBackup()).rejects.toThrow(message);
  expect(await readTables(live)).toEqual(before);
});
