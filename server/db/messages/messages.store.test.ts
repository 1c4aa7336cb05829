/*
 * Follows messages from being stored to being read, and checks their order, that they are stored
 * once, what they do to their chat and which of them each reader returns. A test takes a new chat
 * from `chatWithOwner`, stores messages through `buildMessage` or the import, and compares what
 * the repository gives back. The random owner gives each chat an account of its own, which keeps
 * the tests apart in the shared database. Most times are fixed minutes of one morning; only the
 * test about clocks that run wrong counts from the real present.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { storeImportedMessages } from '../history/history-import-rows.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
/**
 * `Date.UTC` carries minutes over: `at(1)` is 08:01 and `at(70)` is 09:10 on 1 May 2024.
 */
const at = (minute: number) => new Date(Date.UTC(2024, 4, 1, 8, minute)).toISOString();

async function chatWithOwner(owner = randomUUID()) {
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  return { chat: await buildConversation(database, await buildContact(database, { accountId })), owner };
}

test('ours come after all that is there, and answers after ours, also while no channel has told its time', async () => {
  const { chat } = await chatWithOwner();
  // Counted from the real clock, because a send without a given time has to be compared with it.
  const minutesAhead = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
  const bodies = async () => (await storedMessages(repository, chat.id)).map(({ body }) => body);
  const say = (body: string) =>
    buildMessage(database, chat, { direction: 'outbound', clientMessageId: randomUUID(), body });
  // This computer's clock is slow, then it is fast.
  await buildMessage(database, chat, { occurredAt: minutesAhead(5), body: 'Price?' });
  // The question lies five minutes ahead of this clock, and the reply must still come behind it.
  await say('12 USD');
  // Two minutes in the past by its channel, yet it answers our reply and has to follow it. The
  // historical one below keeps its own time and goes to the front.
  await buildMessage(database, chat, { occurredAt: minutesAhead(-2), body: 'Too much' });
  await buildMessage(database, chat, { occurredAt: minutesAhead(-3), body: 'Old', historical: true });
  expect(await bodies()).toEqual(['Old', 'Price?', '12 USD', 'Too much']);
  // What waited is with the customer when it leaves.
  const key = { clientMessageId: randomUUID(), direction: 'outbound', body: 'Sorry' } as const;
  // Failed and without an id from the channel: it keeps its place in the chat while it waits.
  await buildMessage(database, chat, { ...key, providerMessageId: null, status: 'failed' });
  await buildMessage(database, chat, { occurredAt: minutesAhead(6), body: 'Hello?' });
  // The same key finds the waiting message again. Claiming moves it behind 'Hello?', which came in
  // the meantime.
  await repository.claimSend({ accountId: chat.accountId, conversationId: chat.id, ...key });
  expect((await bodies()).slice(-3)).toEqual(['Too much', 'Hello?', 'Sorry']);
});

describe('a message is stored once', () => {
  test('by 50 writers at the same moment, and is unread once', async () => {
    const { chat } = await chatWithOwner();
    // Each writer brings another text, so the result shows whose message was stored.
    const writers = Array.from({ length: 50 }, (_, index) =>
      buildMessage(database, chat, { providerMessageId: 'wamid.1', body: `${index}` }),
    );
    const stored = await Promise.all(writers);
    expect(await storedMessages(repository, chat.id)).toEqual([stored[0]]);
    // The 49 others get the stored message back and not their own text. Which of them wins is left
    // open.
    expect(new Set(stored.map(({ body }) => body)).size).toBe(1);
    expect(await repository.conversationOfAnyOwner(chat.id)).toMatchObject({ unreadCount: 1 });
    expect(await repository.findMessageByIdempotency(chat.accountId, 'wamid.1')).toEqual(stored[0]);
    // Without a key nothing is found, although a message is there.
    expect(await repository.findMessageByIdempotency(chat.accountId)).toBeNull();
  });

  test('under either key, while messages without one are all kept', async () => {
    const { chat } = await chatWithOwner();
    // The repetition gives no time and must still return the message with the time of the first.
    const first = await buildMessage(database, chat, { clientMessageId: 'client', occurredAt: at(1) });
    expect(await buildMessage(database, chat, { clientMessageId: 'client' })).toEqual(first);
    // An empty id counts as none, or the second of these would be taken for a repetition. With the
    // message above that makes five.
    for (const providerMessageId of ['', '', null, undefined]) {
      await buildMessage(database, chat, { providerMessageId });
    }
    expect(await storedMessages(repository, chat.id)).toHaveLength(5);
  });

  test('with all that is too long for its column, and with signs that an engine refuses', async () => {
    const { chat } = await chatWithOwner();
    // The limits count characters and not bytes: 512 of 600 remain, though each takes three bytes
    // in UTF-8. The size is more than 32 bits can hold.
    const media = { fileName: '单'.repeat(600), mimeType: 'x'.repeat(200), sizeBytes: 5_000_000_000 };
    // PostgreSQL refuses a zero character in text, so it is dropped and 'a\0b' is stored as 'ab'.
    const message = await buildMessage(database, chat, { body: 'a\0b', messageType: 'file', media });
    expect(message).toMatchObject({
      body: 'ab',
      media: {
        fileName: '单'.repeat(512),
        mimeType: 'x'.repeat(191),
        sizeBytes: 5_000_000_000,
        available: false,
      },
    });
  });
});

test('only a live message is unread and brings its chat back', async () => {
  const { chat, owner } = await chatWithOwner();
  await repository.changeConversationList(owner, chat.id, 'hide');
  // The newer historical message comes before the older, and a send follows. None of the three may
  // count as unread or bring the chat back, but the time of the last message still moves on to
  // `at(3)`.
  const quiet = [
    { historical: true, occurredAt: at(2) },
    { historical: true, occurredAt: at(1) },
    { direction: 'outbound', occurredAt: at(3) },
  ] as const;
  for (const message of quiet) await buildMessage(database, chat, message);
  expect(await repository.conversationOfAnyOwner(chat.id)).toMatchObject({
    unreadCount: 0,
    hiddenAt: expect.any(String),
    lastMessageAt: at(3),
  });
  // Live but with the earliest time of all: it shows the chat again without taking `lastMessageAt`
  // back.
  await buildMessage(database, chat, { occurredAt: at(0) });
  const returned = { unreadCount: 1, hiddenAt: null, lastMessageAt: at(3) };
  expect(await repository.conversationOfAnyOwner(chat.id)).toMatchObject(returned);
});

test('a chat reads oldest first, for its owner', async () => {
  const { chat, owner } = await chatWithOwner();
  // Stored in the wrong order. Between received messages the time decides, so the later call comes
  // first in the list.
  const second = await buildMessage(database, chat, { occurredAt: at(2) });
  const first = await buildMessage(database, chat, { occurredAt: at(1) });
  expect(await repository.listMessages(owner, chat.id)).toEqual([first, second]);
  // A stranger gets an empty list and null, not an error.
  expect(await repository.listMessages('stranger', chat.id)).toEqual([]);
  expect(await repository.getMessage('stranger', first.id)).toBeNull();
  expect(await repository.getMessageOwnerUserId(first.id)).toBe(owner);
  expect(await repository.getMessageOwnerUserId('missing')).toBeNull();
});

test('messages of one minute keep the order in which they came', async () => {
  const { chat } = await chatWithOwner();
  const occurredAt = at(1);
  const lines = Array.from({ length: 8 }, (_, index) => `line ${index}`);
  const imported = lines.map((body) => {
    return {
      body,
      occurredAt,
      direction: 'inbound',
      providerMessageId: `history:${body}`,
      sender: 'Ana',
    } as const;
  });
  // The import stores eight lines with the same time, so their order rests on the ids that were
  // made one after another.
  await storeImportedMessages(database, chat, imported);
  // Awaited one by one, since calls at the same moment would have no order to check.
  for (const body of ['one', 'two', 'three']) await buildMessage(database, chat, { body, occurredAt });
  const bodies = (await storedMessages(repository, chat.id)).map(({ body }) => body);
  expect(bodies).toEqual([...lines, 'one', 'two', 'three']);
  expect(await repository.conversationOfAnyOwner(chat.id)).toMatchObject({ lastMessage: 'three' });
});

test('a reception reads the newest 60 messages that were received or have left', async () => {
  const { chat, owner } = await chatWithOwner();
  const received = [];
  // Minutes 0 to 61 make 62 messages, two more than a reception reads.
  for (let minute = 0; minute < 62; minute++) {
    received.push(await buildMessage(database, chat, { occurredAt: at(minute) }));
  }
  // The sixth message, index 5. Two translations give it two rows in the join, so a limit that
  // counted rows would return a message too few.
  const [, , , , , translated] = received;
  for (const model of ['a', 'b']) {
    const { id: profileId } = await repository.createAiProfile({
      name: 'Models',
      kind: 'mock',
      model,
      ownerUserId: null,
    });
    await repository.createPendingTranslation({
      messageId: translated?.id ?? '',
      sourceLanguage: 'en',
      targetLanguage: 'zh-CN',
      profileId,
      model,
      trigger: 'manual',
    });
  }
  // None of these has surely left. They are the newest, so they would take up four of the 60
  // places if they were counted.
  for (const status of ['queued', 'sending', 'unknown', 'failed'] as const) {
    await buildMessage(database, chat, { direction: 'outbound', status, occurredAt: at(70) });
  }
  await repository.markMessageRevoked(received[61]?.id ?? '');
  const read = await repository.receptionMessages(owner, chat.id);
  // Index 61 was revoked and index 0 is beyond the limit, which leaves 1 to 60. The translated
  // message, index 5, is therefore at place 4.
  expect(read.map(({ id }) => id)).toEqual(received.slice(1, 61).map(({ id }) => id));
  expect(read[4]?.translations).toHaveLength(2);
  expect(await repository.receptionMessages('', chat.id)).toEqual([]);

  const all = await storedMessages(repository, chat.id);
  // This reader leaves nothing out: 62 received messages, the revoked one among them, and the four
  // sends make 66.
  expect(await repository.newestMessages(owner, chat.id)).toEqual(all);
  expect(await repository.newestMessages('somebody else', chat.id)).toEqual([]);
});

test('a quick answer comes after what it answers, though its channel tells whole seconds', async () => {
  const { chat, owner } = await chatWithOwner();
  // Ours has 5.600 seconds and the answer 5.000, so by the bare times the answer would come first.
  const ours = { direction: 'outbound', status: 'sent', occurredAt: '2024-05-01T08:00:05.600Z' } as const;
  const question = await buildMessage(database, chat, ours);
  // Waits until the clock has passed the creation of the question, so that the answer is created
  // in a later millisecond.
  await expect.poll(() => Date.now()).toBeGreaterThan(Date.parse(question.createdAt));
  const answer = await buildMessage(database, chat, { occurredAt: '2024-05-01T08:00:05.000Z' });
  expect(await repository.receptionMessages(owner, chat.id)).toEqual([question, answer]);
});

test('the oldest message that the phone knows, and the last one of the customer', async () => {
  const { chat } = await chatWithOwner();
  expect(await repository.oldestWhatsAppMessage(chat.id)).toBeNull();
  expect(await repository.getLastInboundAt(chat.id)).toBeNull();
  // The phone does not know this id, nor those of the next three: one comes from a file, one has
  // no id, and one send is in doubt. All are older than the message that is found.
  await buildMessage(database, chat, { providerMessageId: 'history:1', occurredAt: at(1) });
  const imported = { direction: 'inbound', occurredAt: at(1), body: 'From a file', sender: 'Maria' } as const;
  await storeImportedMessages(database, chat, [{ ...imported, providerMessageId: 'file:1' }]);
  await buildMessage(database, chat, { providerMessageId: null, occurredAt: at(2) });
  const outbound = { direction: 'outbound', occurredAt: at(3) } as const;
  await buildMessage(database, chat, { ...outbound, status: 'unknown' });
  await buildMessage(database, chat, { ...outbound, providerMessageId: 'wamid.3', occurredAt: at(4) });
  // A received message that qualifies too but is newer, so it must not be returned as the oldest.
  // It is the customer's last.
  await buildMessage(database, chat, { occurredAt: at(5) });
  // `fromMe` follows from the direction, and the time is given in milliseconds, not as text.
  expect(await repository.oldestWhatsAppMessage(chat.id)).toEqual({
    id: 'wamid.3',
    fromMe: true,
    timestamp: Date.parse(at(4)),
  });
  expect(await repository.getLastInboundAt(chat.id)).toBe(at(5));
});
