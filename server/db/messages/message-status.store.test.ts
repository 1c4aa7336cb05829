/*
 * Checks which status a message ends up with when sends are repeated, channels report and users
 * revoke, and which writes must leave it alone. Two tables list the transitions: one stores the
 * same send twice under one client key, the other puts a message into a state and then reports
 * each status to it. The remaining tests follow single messages through several writes in a row,
 * where each step relies on the one before. One chat is shared by most of them, so keys and
 * channel ids are random or used once.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import type { MessageStatus } from '../../../shared/types.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
const chat = await buildConversation(database);
/**
 * The first store uses `first` and the repeat `later`, so the time found in `sent_at` tells which
 * of the two proved the send.
 */
const first = '2024-05-01T08:00:00.000Z';
const later = '2024-05-01T09:00:00.000Z';
const never = null;

/**
 * A `Message` does not carry `sent_at`, hence the query. A missing row gives undefined, which is
 * not the null of a send without proof.
 */
async function sentAt(id: string): Promise<unknown> {
  const { rows } = await database.query('SELECT sent_at FROM messages WHERE id = $1', [id]);
  return rows[0]?.sent_at;
}

/** A status, with the channel's id for the message after it when there is one. */
function parse(state: string) {
  // 'accepted A' becomes the status accepted with an id such as A-3f…, and plain 'accepted' has no
  // id. The random tail keeps the cases from meeting in the shared chat; the letter is what they
  // compare.
  const [status, id] = state.split(' ');
  return { status: status as MessageStatus, providerMessageId: id ? `${id}-${randomUUID()}` : null };
}

describe('a send that is recorded again', () => {
  // Stored state, repeated state, result, and the time of the proof. In the third row the first
  // store brings only the id and the second only the acceptance; together they prove the send, at
  // `later`. Without an id, as in the fifth row's failure or the fourth row's acceptance, no time
  // is set.
  test.each([
    ['sending', 'sending', 'sending', never],
    ['sending', 'accepted A', 'accepted A', later],
    ['sending A', 'accepted', 'accepted A', later],
    ['sending', 'accepted', 'accepted', never],
    ['sending A', 'failed', 'failed A', never],
    ['failed', 'queued', 'queued', never],
    ['failed A', 'queued', 'queued A', never],
    ['failed', 'unknown', 'unknown', never],
    // The channel has refused it, which is no doubt.
    ['failed A', 'unknown', 'failed A', never],
    // It has left, whatever is said later.
    ['accepted A', 'sending', 'accepted A', first],
    ['accepted A', 'failed B', 'accepted A', first],
    ['sent', 'accepted A', 'sent A', first],
    // It may have left: only proof ends the doubt.
    ['unknown', 'queued', 'unknown', never],
    ['unknown', 'failed', 'unknown', never],
    ['unknown A', 'accepted', 'unknown A', never],
    ['unknown', 'accepted A', 'accepted A', later],
    ['unknown', 'sent', 'sent', later],
  ])('%s, then %s: %s', async (stored, given, expected, time) => {
    // The shared client key makes the second call a repetition and not a new message.
    const send = { direction: 'outbound', clientMessageId: randomUUID() } as const;
    const message = await buildMessage(database, chat, { ...send, ...parse(stored), occurredAt: first });
    const again = await buildMessage(database, chat, {
      ...send,
      ...parse(given),
      body: 'other',
      occurredAt: later,
    });
    // The first character is the letter from the table, without the random tail.
    const providerId = again.providerMessageId?.[0];
    // The repetition brings another text, which must not replace the stored one.
    expect([again.id, again.body]).toEqual([message.id, message.body]);
    expect(providerId ? `${again.status} ${providerId}` : again.status).toBe(expected);
    expect(await sentAt(message.id)).toBe(time);
  });

  test('by many at once is one message, and a key of another chat is refused', async () => {
    const contact = await buildContact(database);
    const own = await buildConversation(database, contact);
    const send = { direction: 'outbound', status: 'sending', clientMessageId: 'key' } as const;
    // All 20 calls start before the first is awaited, so they compete for the same key.
    const writers = Array.from({ length: 20 }, () =>
      buildMessage(database, own, { ...send, providerMessageId: 'wamid.1' }),
    );
    expect(new Set((await Promise.all(writers)).map(({ id }) => id)).size).toBe(1);
    // What we send ourselves is not unread.
    expect(await repository.conversationOfAnyOwner(own.id)).toMatchObject({ unreadCount: 0 });

    // Another contact of the same account: the key is known there but belongs to a different chat,
    // which is a conflict and no repetition.
    const neighbour = await buildContact(database, { accountId: contact.accountId });
    const elsewhere = await buildConversation(database, neighbour);
    const refused = { code: 'CLIENT_MESSAGE_CONFLICT', httpStatus: 409 };
    await expect(buildMessage(database, elsewhere, send)).rejects.toMatchObject(refused);
    expect(await storedMessages(repository, elsewhere.id)).toEqual([]);
    // This key belongs to a received message, so a send may not take it, even in the same chat.
    await buildMessage(database, elsewhere, { clientMessageId: 'theirs' });
    const taken = buildMessage(database, elsewhere, { ...send, clientMessageId: 'theirs' });
    await expect(taken).rejects.toMatchObject(refused);
    // Keys count per account, so the same one goes through in another account's chat.
    await buildMessage(database, chat, send);
  });
});

test.each([
  ['queued', ['sending', 'unknown', 'accepted', 'sent', 'delivered', 'read', 'failed']],
  ['sending', ['accepted', 'sent', 'delivered', 'read', 'failed']],
  ['unknown', ['accepted', 'sent', 'delivered', 'read', 'failed']],
  ['accepted', ['delivered', 'read', 'failed']],
  ['sent', ['delivered', 'read', 'failed']],
  ['delivered', ['read']],
  ['read', []],
  ['failed', ['delivered', 'read']],
] as const)('a channel moves a message from %s to %j', async (stored, reachable) => {
  const message = await buildMessage(database, chat, { direction: 'outbound' });
  const reached = [];
  // The order matters, since `reached` is compared as a list. From sending (rank 1), unknown has
  // the same rank and changes nothing, while accepted (2) does; from failed (3), only delivered
  // (4) and read (5) are higher.
  const reports: MessageStatus[] = [
    // A newer channel may report what nobody here knows yet.
    'played' as MessageStatus,
    'queued',
    'sending',
    'unknown',
    'accepted',
    'sent',
    'delivered',
    'read',
    'failed',
  ];
  for (const report of reports) {
    // Puts the message back before each report, without a condition; otherwise one report would
    // build on the last.
    await repository.updateMessageStatus(message.id, stored);
    const { status } = await repository.updateMessageStatusMonotonic(message.id, report);
    // A report of the stored status itself cannot be told from one that was ignored, and neither
    // counts as a move.
    if (status !== stored) reached.push(status);
  }
  expect(reached).toEqual(reachable);
});

test('the time of a send is that of its first proof, and goes with a failure', async () => {
  const { id } = await buildMessage(database, chat, {
    direction: 'outbound',
    status: 'sending',
    clientMessageId: randomUUID(),
    providerMessageId: null,
  });
  // Accepted without an id from the channel proves nothing yet, so no time is noted.
  await repository.updateMessageStatus(id, 'accepted', null, first);
  expect(await sentAt(id)).toBeNull();
  const accepted = await repository.updateUnconfirmedMessageStatus(id, 'accepted', 'wamid.time', first);
  expect(accepted).toMatchObject({ status: 'accepted', providerMessageId: 'wamid.time' });
  // The time is already set and `COALESCE` keeps it; the null id likewise leaves the stored one.
  await repository.updateMessageStatus(id, 'sent', null, later);
  expect(await sentAt(id)).toBe(first);
  // The send is confirmed, so the condition matches no row and neither the status nor the new id
  // is taken.
  const kept = await repository.updateUnconfirmedMessageStatus(id, 'unknown', 'wamid.other');
  expect(kept).toMatchObject({ status: 'sent', providerMessageId: 'wamid.time' });
  // Failed ranks above sent (3 over 2), so the report goes through and empties the time. The
  // channel's id stays, which makes this a refusal that a later 'unknown' cannot put in doubt.
  await repository.updateMessageStatusMonotonic(id, 'failed');
  expect(await sentAt(id)).toBeNull();
  expect(await repository.updateUnconfirmedMessageStatus(id, 'unknown')).toMatchObject({ status: 'failed' });
});

test('a refused reception forgets the id it would have had, a revoked message its content', async () => {
  const send = { direction: 'outbound', clientMessageId: randomUUID() } as const;
  const media = { fileName: 'offer.pdf', mimeType: 'application/pdf', sizeBytes: 3 };
  const { id } = await buildMessage(database, chat, { ...send, status: 'sending', media });
  await repository.rejectUnsentReceptionMessage(id);
  expect(await repository.messageOfAnyOwner(id)).toMatchObject({
    status: 'failed',
    providerMessageId: null,
    media,
  });
  // Moves even a failed message, as this writer has no condition. The next call then finds no
  // message that is sending and changes nothing.
  const accepted = await repository.updateMessageStatus(id, 'accepted', 'wamid.revoked');
  await repository.rejectUnsentReceptionMessage(id);
  expect(await repository.messageOfAnyOwner(id)).toEqual(accepted);

  // Status and channel id outlive the revocation; only the text and the attachment go.
  expect(await repository.markMessageRevoked(id)).toEqual({
    ...accepted,
    body: '你撤回了一条消息',
    media: null,
    revokedAt: expect.any(String),
  });
  // Functions, so that each call starts when the loop expects it. Promises made here could reject
  // before anyone listens.
  const missing = [
    () => repository.markMessageRevoked('missing'),
    () => repository.updateMessageStatusMonotonic('missing', 'read'),
    () => repository.updateUnconfirmedMessageStatus('missing', 'sent'),
  ];
  for (const writer of missing) await expect(writer()).rejects.toThrow('Message not found');
  // The one writer here that answers null for a missing message where the others throw.
  expect(await repository.updateMessageStatus('missing', 'sent')).toBeNull();
});
