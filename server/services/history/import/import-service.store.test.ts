import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pino } from 'pino';
import { afterAll, expect, test } from 'vitest';
import type { DuplicatePolicy, HistoryImportBatch } from '../../../../shared/history/history-records.ts';
import type { Account } from '../../../../shared/types.ts';
import { buildAccount } from '../../../../test/builders/accounts.ts';
import { buildContact } from '../../../../test/builders/contacts.ts';
import { buildConversation } from '../../../../test/builders/conversations.ts';
import { buildMessage } from '../../../../test/builders/messages.ts';
import { storedChats, storedMessages } from '../../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../../test/engines/test-database.ts';
import { interruptedDatabase } from '../../../../test/stand-ins/interrupted-database.ts';
import type { Database } from '../../../db/engine/database.ts';
import { Repository } from '../../../db/repository.ts';
import { MediaStorageService } from '../../messages/media-storage.ts';
import { PhoneHistoryService } from './import-service.ts';

const database = await testDatabase();
const repository = new Repository(database);
const folder = mkdtempSync(join(tmpdir(), 'quorvel-import-'));
afterAll(() => rmSync(folder, { recursive: true }));
const media = new MediaStorageService(join(folder, 'media'));

let time = Date.parse('2026-11-01T00:00:00Z');
function startService(given: { database?: Database; path?: string } = {}) {
  const logger = pino({ enabled: false });
  return new PhoneHistoryService({
    database,
    repository,
    media,
    logger,
    path: undefined,
    now: () => time,
    ...given,
  });
}

const ownerOf = (account: Account) => account.ownerUserId ?? '';
const line = (minute: number, sender: string, text: string) =>
  `[15/10/2026, 08:${String(minute).padStart(2, '0')}] ${sender}: ${text}`;
const chat = [line(1, 'Ana', 'Hello'), line(1, 'Ana', 'Hello'), line(2, 'Li Wei', 'Good morning')].join('\n');

interface Choices {
  target?: string;
  policy?: DuplicatePolicy;
  attachments?: Record<string, string>;
}

/** All steps up to the import itself. */
async function prepare(
  service: PhoneHistoryService,
  account: Account,
  content: string,
  choices: Choices = {},
) {
  const files = Object.entries(choices.attachments ?? {}).map(
    ([path, text]) => [path, Buffer.from(text)] as const,
  );
  const { previewId } = await service.preview(ownerOf(account), account.id, {
    content,
    dateOrder: 'dmy',
    timeZone: 'UTC',
    attachments: new Map(files),
  });
  service.identity(ownerOf(account), previewId, 'Li Wei');
  const preview = await service.mapping(ownerOf(account), previewId, choices.target ?? null, choices.policy);
  return { preview, confirm: () => service.confirm(ownerOf(account), account.id, previewId) };
}

async function importChat(
  service: PhoneHistoryService,
  account: Account,
  content: string,
  choices?: Choices,
) {
  return (await prepare(service, account, content, choices)).confirm();
}

async function messagesOf(account: Account) {
  const chats = await repository.listConversations(ownerOf(account), account.id, 'all');
  return (await Promise.all(chats.map(({ id }) => storedMessages(repository, id)))).flat();
}

test('stores a chat once: confirmed twice, from two requests at once, and again on another day', async () => {
  const service = startService();
  const account = await buildAccount(database);
  const [first, second] = [await prepare(service, account, chat), await prepare(service, account, chat)];
  const [batch, same, other] = await Promise.all([first.confirm(), first.confirm(), second.confirm()]);
  expect(batch).toMatchObject({
    status: 'completed',
    imported: 3,
    duplicates: 0,
    newContacts: 1,
    newConversations: 1,
  });
  expect(same).toEqual(batch);
  expect(other).toMatchObject({ imported: 0, duplicates: 3, conversations: batch.conversations });
  expect(await importChat(startService(), account, chat)).toMatchObject({ imported: 0, newContacts: 0 });

  const [conversation, ...others] = await storedChats(repository, account.id);
  expect(others).toEqual([]);
  expect(conversation).toMatchObject({
    contactName: 'Ana',
    imported: true,
    unreadCount: 0,
    lastMessageAt: '2026-10-15T08:02:00.000Z',
    lastDirection: null,
  });
  expect(await messagesOf(account)).toMatchObject([
    { direction: 'inbound', body: 'Hello', importSender: 'Ana', imported: true, status: 'read' },
    { direction: 'inbound', body: 'Hello' },
    { direction: 'outbound', body: 'Good morning', importSender: 'Li Wei' },
  ]);
  const { rows } = await database.query(
    'SELECT reason FROM customer_identity_pending WHERE contact_id = $1',
    [conversation?.contactId],
  );
  expect(rows).toEqual([{ reason: '号码缺失' }]);
});

test('a file whose dates tell no order is read the same way whenever it is chosen', async () => {
  const account = await buildAccount(database);
  const path = join(folder, 'read-before.json');
  const file = '[10/11/26, 08:55] Ana: Hello\n[10/12/26, 08:55] Li Wei: Good morning';
  const first = await importChat(startService({ path }), account, file);
  expect(first).toMatchObject({ imported: 2, lastMessageAt: '2026-10-12T08:55:00.000Z' });
  time += 90 * 86_400_000;
  expect(await importChat(startService({ path }), account, file)).toMatchObject({ duplicates: 2 });
});

test('a chat that was removed comes back under its id', async () => {
  const service = startService();
  const account = await buildAccount(database);
  const [conversation] = (await importChat(service, account, chat)).conversations;
  const id = conversation?.id ?? '';
  await repository.changeConversationList(ownerOf(account), id, 'hide');
  expect(await repository.removeConversationRecord(ownerOf(account), id)).toBe(true);
  expect(await importChat(service, account, chat)).toMatchObject({
    duplicates: 3,
    conversations: [conversation],
  });
  expect(await repository.conversationOfAnyOwner(id)).toMatchObject({
    imported: true,
    lastMessage: 'Good morning',
  });
});

/** The handle, which does something else before its transaction of that number. */
function interrupted(number: number, interrupt: () => void): Database {
  let count = 0;
  return {
    kind: database.kind,
    query: (text, params) => database.query(text, params),
    exec: (text) => database.exec(text),
    transaction: async (callback) => {
      if (++count === number) interrupt();
      return database.transaction(callback);
    },
    close: () => database.close(),
  };
}

test('an import that broke off, was cancelled or lost its process is completed by the next one', async () => {
  const account = await buildAccount(database);
  const lines = Array.from({ length: 1100 }, (_, index) =>
    line(index % 60, index % 3 ? 'Ana' : 'Li Wei', `Line ${index}`),
  );
  const long = lines.join('\n');
  const path = join(folder, 'batches.json');
  // The first transaction makes the contact, the others store 250 messages each.
  let noted: HistoryImportBatch[] = [];
  const full = interrupted(3, () => {
    noted = Object.values<{ result: HistoryImportBatch }>(JSON.parse(readFileSync(path, 'utf8'))).map(
      ({ result }) => result,
    );
    throw new Error('No space left');
  });
  const broken = await importChat(startService({ database: full, path }), account, long);
  // All that is known of it if the process ends here.
  expect(noted).toMatchObject([{ status: 'processing', imported: 250, conversations: [{ name: 'Ana' }] }]);
  expect(broken).toMatchObject({ status: 'partial', imported: 250, failed: 850 });
  expect(broken.failureReason).toContain('本地保存失败');

  const closing = startService({ database: interrupted(4, () => void closing.close()), path });
  expect(await importChat(closing, account, long)).toMatchObject({
    status: 'cancelled',
    imported: 500,
    duplicates: 250,
  });

  const records = JSON.parse(await readFile(path, 'utf8'));
  records[broken.batchId].result.status = 'processing';
  writeFileSync(path, JSON.stringify(records));
  const restarted = startService({ path });
  expect(await importChat(restarted, account, long)).toMatchObject({
    status: 'completed',
    imported: 350,
    duplicates: 750,
  });
  expect(await messagesOf(account)).toHaveLength(1100);
  expect(await restarted.results(ownerOf(account))).toMatchObject([
    { status: 'partial', failureReason: '上次运行中断，已保存记录保留；请重新选择原文件及映射重试' },
    { status: 'cancelled' },
    { status: 'completed' },
  ]);
  expect(await restarted.results('somebody else')).toEqual([]);
});

test('the ZIP of a chat that is there already adds only its files', async () => {
  const service = startService();
  const account = await buildAccount(database);
  const text = [
    line(1, 'Ana', '\u200ephoto.jpg (file attached)'),
    line(2, 'Ana', 'photo.jpg (file attached)'),
    line(3, 'Li Wei', '<attached: offer.pdf>'),
    line(4, 'Li Wei', '<Media omitted>'),
    line(5, 'Li Wei', '\u200e<附件：目录.pdf>'),
    line(6, 'Ana', '订单.pdf (文件附件)'),
    line(7, 'Ana', '訂單.pdf (附件檔案)'),
  ].join('\n');
  expect(await importChat(service, account, text)).toMatchObject({
    status: 'partial',
    missingAttachments: ['photo.jpg', 'offer.pdf', '未包含的媒体', '目录.pdf', '订单.pdf', '訂單.pdf'],
  });
  const attachments = {
    'Chat/photo.jpg': 'a photo',
    'offer.pdf': 'an offer',
    'other.pdf': 'unnamed',
    '目录.pdf': 'a catalogue',
    '订单.pdf': 'an order',
    '訂單.pdf': 'another',
  };
  for (let run = 1; run <= 2; run++) {
    expect(await importChat(service, account, text, { attachments })).toMatchObject({
      imported: 0,
      duplicates: 7,
      missingAttachments: ['未包含的媒体'],
    });
  }
  const messages = await messagesOf(account);
  expect(
    messages.map(({ messageType, media: file }) => [messageType, file?.fileName, file?.sizeBytes]),
  ).toEqual([
    ['file', 'photo.jpg', 7],
    ['file', 'photo.jpg', 7],
    ['file', 'offer.pdf', 8],
    ['text', undefined, undefined],
    ['file', '目录.pdf', 11],
    ['file', '订单.pdf', 8],
    ['file', '訂單.pdf', 7],
  ]);
  const stored = await repository.getMessageMediaStorage(ownerOf(account), messages[0]?.id ?? '');
  expect(await readFile(media.resolve(stored?.storageKey ?? ''), 'utf8')).toBe('a photo');
  expect(await readdir(join(folder, 'media'))).toHaveLength(6);
});

test('a ZIP brings its files also to messages that are skipped, though the text of that day was another one', async () => {
  const service = startService();
  const account = await buildAccount(database);
  const contact = await buildContact(database, { accountId: account.id, displayName: 'Ana 🌸' });
  const { id: target } = await buildConversation(database, contact);
  const photo = line(1, 'Ana', 'photo.jpg (file attached)');
  const text = [photo, photo, line(2, 'Li Wei', 'Thank you')];
  const choices = { target, policy: 'skip' } as const;
  await importChat(service, account, text.join('\n'), choices);
  const next = [...text, line(3, 'Ana', 'Bye')].join('\n');
  const attachments = { 'photo.jpg': 'a photo' };
  expect(await importChat(service, account, next, { ...choices, attachments })).toMatchObject({
    status: 'completed',
    imported: 1,
    duplicates: 3,
  });
  const files = (await messagesOf(account)).map(({ media: file }) => file?.available);
  expect(files).toEqual([true, true, undefined, undefined]);
});

test.each([
  ['skip', 2, ['Hello', 'Hello', 'Good morning', 'Bye']],
  ['keep', 4, ['Hello', 'Hello', 'Hello', 'Good morning', 'Good morning', 'Bye']],
] as const)(
  'joins a customer’s conversation, and does with likely duplicates as told: %s',
  async (policy, imported, bodies) => {
    const service = startService();
    const account = await buildAccount(database);
    // In WhatsApp she goes by another name than in the phone that exported the chat.
    const contact = await buildContact(database, { accountId: account.id, displayName: 'Ana 🌸' });
    const { id: target } = await buildConversation(database, contact);
    const at = (minute: number) => ({ occurredAt: `2026-10-15T08:0${minute}:00.000Z` });
    const known = { id: target, accountId: account.id };
    await buildMessage(database, known, { body: 'Hello', ...at(1) });
    await buildMessage(database, known, { body: 'Good morning', direction: 'outbound', ...at(2) });

    const text = `${chat}\n${line(3, 'Ana', 'Bye')}`;
    const undecided = await prepare(service, account, text, { target });
    expect(undecided.preview).toMatchObject({
      targets: [{ id: target, name: 'Ana 🌸' }],
      duplicateCandidates: 3,
    });
    await expect(undecided.confirm()).rejects.toMatchObject({ code: 'HISTORY_DUPLICATE_CHOICE' });
    expect(await importChat(service, account, text, { target, policy })).toMatchObject({
      imported,
      newContacts: 0,
      conversations: [{ id: target, contactId: contact.id, name: 'Ana 🌸' }],
    });
    expect((await messagesOf(account)).map(({ body }) => body)).toEqual(bodies);
  },
);

test.each([
  ['the minute', (second: number) => `15/10/2026, 08:0${Math.trunc(second / 60)} - `, 1],
  ['the second', (second: number) => `[15/10/2026, 08:00:${String(second).padStart(2, '0')}] `, 2],
])('an export whose times are told to %s doubles nothing', async (_exactly, stamp, missing) => {
  const account = await buildAccount(database);
  const contact = await buildContact(database, { accountId: account.id });
  const { id: target } = await buildConversation(database, contact);
  const known = { id: target, accountId: account.id };
  const at = (second: string) => ({ occurredAt: `2026-10-15T08:00:${second}Z` });
  await buildMessage(database, known, { body: 'Ok', ...at('12.000') });
  await buildMessage(database, known, { body: 'Ok', ...at('40.000') });
  // Here it left with a second that the phone takes for over.
  await buildMessage(database, known, { body: 'Good morning', direction: 'outbound', ...at('47.831') });

  const text = [
    `${stamp(12)}Ana: Ok`,
    `${stamp(40)}Ana: Ok`,
    `${stamp(48)}Li Wei: Good morning`,
    `${stamp(55)}Ana: Ok`,
    ...(missing > 1 ? [`${stamp(30)}Ana: Ok`] : []),
  ].join('\n');
  const choices = { target, policy: 'skip' } as const;
  for (const imported of [missing, 0]) {
    expect(await importChat(startService(), account, text, choices)).toMatchObject({ imported });
  }
});

test('an export finds what a channel has brought: letters of several parts, and files that it names in its own way', async () => {
  const account = await buildAccount(database);
  const contact = await buildContact(database, { accountId: account.id });
  const { id: target } = await buildConversation(database, contact);
  const known = { id: target, accountId: account.id };
  const occurredAt = '2026-10-15T08:05:12.000Z';
  const letter = 'Dear Li Wei, \n\nwe need:\n  500 pcs\n\nRegards';
  await buildMessage(database, known, { body: letter, occurredAt });
  const photo = await buildMessage(database, known, { body: '', messageType: 'image', occurredAt });
  await repository.updateMessageMediaMetadata(photo.id, {
    fileName: 'WhatsApp-1.jpg',
    mimeType: 'image/jpeg',
    sizeBytes: 9,
  });
  await buildMessage(database, known, { body: 'offer.pdf', messageType: 'file', occurredAt });
  await buildMessage(database, known, { body: '这个颜色', messageType: 'image', occurredAt });

  const sent = (text: string) => `2026/10/15 上午8:05 - Ana: ${text}`;
  const text = [
    sent(letter),
    sent('offer.pdf (文件附件)'),
    sent('IMG-20261015-WA0002.jpg (文件附件)\n这个颜色'),
    sent('IMG-20261015-WA0001.jpg (文件附件)'),
    '2026/10/15 上午8:05 - Li Wei: Hello',
  ].join('\n');
  const attachments = { 'IMG-20261015-WA0001.jpg': 'a photo', 'offer.pdf': 'an offer' };
  const choices = { target, policy: 'skip', attachments } as const;
  for (const imported of [1, 0]) {
    expect(await importChat(startService(), account, text, choices)).toMatchObject({ imported });
  }
  const marks = ['<省略影音内容>', '\u200e照片已忽略', 'offer.pdf • \u200e2 pages \u200edocument omitted'];
  const withoutFiles = [text.split('\n').at(-1), ...marks.map(sent)].join('\n');
  expect(await importChat(startService(), account, withoutFiles, choices)).toMatchObject({
    imported: 0,
    missingAttachments: ['未包含的媒体'],
  });
  const files = (await messagesOf(account)).filter(({ media: kept }) => kept?.available);
  expect(files.map(({ messageType, media: kept }) => [messageType, kept?.fileName, kept?.sizeBytes])).toEqual(
    [
      ['image', 'WhatsApp-1.jpg', 7],
      ['file', 'offer.pdf', 8],
    ],
  );
});

test.each([
  ['to the minute', '15/10/2026, 08:05 - '],
  ['to the second', '[15/10/2026, 08:05:12] '],
])('words imported %s are there once when the phone hands them over, too', async (_exactly, stamp) => {
  const account = await buildAccount(database);
  const contact = await buildContact(database, { accountId: account.id });
  const known = { id: (await buildConversation(database, contact)).id, accountId: account.id };
  const text = ['Ana: Ok', 'Ana: Ok', 'Li Wei: Dear Ana,\n\nit is 5 USD']
    .map((said) => stamp + said)
    .join('\n');
  const choices = { target: known.id, policy: 'skip' } as const;
  expect(await importChat(startService(), account, text, choices)).toMatchObject({ imported: 3 });
  const before = await messagesOf(account);

  const fromPhone = { historical: true, occurredAt: '2026-10-15T08:05:12.000Z' };
  const letter = { body: 'Dear Ana, \n\nit is 5 USD', direction: 'outbound', status: 'read' } as const;
  for (let time = 1; time <= 2; time++) {
    await buildMessage(database, known, { ...fromPhone, ...letter, providerMessageId: 'LETTER' });
    await buildMessage(database, known, { ...fromPhone, body: 'Ok', providerMessageId: 'OK' });
  }
  const after = await messagesOf(account);
  expect(after.map(({ id }) => id).sort()).toEqual(before.map(({ id }) => id).sort());
  expect(after.filter(({ imported }) => !imported).map(({ body }) => body)).toEqual(
    expect.arrayContaining(['Ok', letter.body]),
  );
  expect(after.filter(({ imported }) => imported)).toMatchObject([{ body: 'Ok' }]);
  expect(await importChat(startService(), account, text, choices)).toMatchObject({ imported: 0 });
});

test('what the phone hands over while its file is being imported is there once', async () => {
  const account = await buildAccount(database);
  const contact = await buildContact(database, { accountId: account.id });
  const known = { id: (await buildConversation(database, contact)).id, accountId: account.id };
  const fromPhone = async () => {
    for (const [minute, body] of [
      [1, 'Hello'],
      [2, 'Good morning'],
    ] as const) {
      const occurredAt = `2026-10-15T08:0${minute}:12.000Z`;
      const direction = minute === 1 ? 'inbound' : 'outbound';
      await buildMessage(database, known, { historical: true, body, direction, occurredAt });
    }
  };
  const storing = (statement: string) => statement.includes('FROM conversations WHERE id = $1 FOR UPDATE');
  const service = startService({ database: interruptedDatabase(database, storing, fromPhone) });
  // At the preview there was nothing to ask about.
  expect(await importChat(service, account, chat, { target: known.id })).toMatchObject({
    imported: 1,
    duplicates: 2,
  });
  expect((await messagesOf(account)).map(({ body }) => body)).toEqual(['Hello', 'Hello', 'Good morning']);
});

test('the phone’s message takes the copy of its own minute, not that of the next', async () => {
  const account = await buildAccount(database);
  const contact = await buildContact(database, { accountId: account.id });
  const known = { id: (await buildConversation(database, contact)).id, accountId: account.id };
  const text = [line(5, 'Ana', 'Ok'), line(6, 'Ana', 'Ok'), line(6, 'Li Wei', 'Good')].join('\n');
  await importChat(startService(), account, text, { target: known.id });
  for (const time of ['08:05:59', '08:06:10']) {
    const fromPhone = { historical: true, occurredAt: `2026-10-15T${time}.000Z` };
    await buildMessage(database, known, { ...fromPhone, body: 'Ok' });
  }
  expect((await messagesOf(account)).map(({ body, imported }) => [body, imported])).toEqual([
    ['Ok', false],
    ['Good', true],
    ['Ok', false],
  ]);
});

test('refuses what is unclear, in the words that the user reads', async () => {
  const service = startService();
  const account = await buildAccount(database);
  const owner = ownerOf(account);
  const preview = async (content: string, caller = owner) =>
    (await service.preview(caller, account.id, { content, dateOrder: 'dmy', timeZone: 'UTC' })).previewId;
  const identity = async (id: string, name: string | null, caller = owner) =>
    service.identity(caller, id, name);
  const confirm = (id: string) => service.confirm(owner, account.id, id);

  const group = await preview(`${chat}\n${line(5, 'Diego', 'Hola')}`);
  const own = await preview(line(1, 'Li Wei', 'Hello'));
  const refusals = [
    [() => preview(chat, 'somebody else'), 'ACCOUNT_NOT_FOUND'],
    [() => preview('no chat\nat all'), 'WHATSAPP_HISTORY_EMPTY'],
    [() => preview(line(1, 'A'.repeat(181), 'Hello')), 'WHATSAPP_HISTORY_NAME'],
    [() => identity(own, 'Ana'), 'WHATSAPP_HISTORY_SELF'],
    [() => identity(own, 'Li Wei'), 'WHATSAPP_HISTORY_NO_CUSTOMER'],
    [() => identity(own, null, 'somebody else'), 'WHATSAPP_HISTORY_PREVIEW_EXPIRED'],
    [() => confirm(group), 'WHATSAPP_HISTORY_SELF_REQUIRED'],
    [() => service.mapping(owner, group, randomUUID()), 'HISTORY_TARGET'],
  ] as const;
  for (const [refused, code] of refusals) await expect(refused()).rejects.toMatchObject({ code });

  await identity(group, 'Li Wei');
  await expect(confirm(group)).rejects.toMatchObject({ code: 'HISTORY_MAPPING_REQUIRED' });
  await service.mapping(owner, group, null);
  await expect(confirm(group)).rejects.toMatchObject({ code: 'HISTORY_GROUP_MAPPING' });
  await identity(group, null);
  expect(await messagesOf(account)).toEqual([]);
});

test('holds eight files at most, and each for a quarter of an hour', async () => {
  const service = startService();
  const account = await buildAccount(database);
  const done = await prepare(service, account, chat);
  const batch = await done.confirm();
  const waiting = [];
  for (let count = 0; count < 8; count++) waiting.push(await prepare(service, account, chat));
  await expect(done.confirm()).rejects.toMatchObject({ code: 'WHATSAPP_HISTORY_PREVIEW_EXPIRED' });
  await expect(prepare(service, account, chat)).rejects.toMatchObject({ httpStatus: 429 });
  time += 14 * 60_000;
  expect(await waiting[0]?.confirm()).toMatchObject({ duplicates: batch.imported });
  time += 60_000;
  await expect(waiting[1]?.confirm()).rejects.toMatchObject({ code: 'WHATSAPP_HISTORY_PREVIEW_EXPIRED' });
  await prepare(service, account, chat);
  const started = waiting[0]?.preview.previewId ?? '';
  await expect(service.mapping(ownerOf(account), started, null)).rejects.toMatchObject({ httpStatus: 409 });
});
