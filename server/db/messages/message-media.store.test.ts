/*
 * Runs the repository's media methods on one test database and reads the writes back through the
 * message, the storage lookup or the list of expired copies. `messageWithOwner` builds a chat,
 * finds its owner and adds a message that describes a file without a copy; from there a test
 * saves, clears, revokes or extends. The tests share the database and stay apart by building their
 * own messages or naming their own owners. The last two also set the clock, because the end of a
 * copy is counted in days.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { chatTime } from '../chat-time.ts';
import { attachImportedFile } from '../history/history-import-rows.ts';
import { SHARED_PREFERENCES } from '../records.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
// Runs after a failed test too, so a clock left at 1 May 2024 does not reach the next one.
afterEach(() => void vi.useRealTimers());

const file = { fileName: 'offer.pdf', mimeType: 'application/pdf', sizeBytes: 3 };
/**
 * Months count from zero, so `day(2)` is 2024-05-02T00:00:00.000Z.
 */
const day = (date: number) => new Date(Date.UTC(2024, 4, date)).toISOString();

async function messageWithOwner() {
  const chat = await buildConversation(database);
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  return { chat, owner, message: await buildMessage(database, chat, { media: file }) };
}

test('a copy is there until it expires, its description stays', async () => {
  const { message, owner } = await messageWithOwner();
  const { id } = message;
  expect(message.media).toEqual({ ...file, available: false, expiresAt: null });
  expect(await repository.getMessageMediaStorage(owner, id)).toBeNull();
  // The blank owner is trimmed to nothing and refused before any query; 'stranger' gets past that
  // check and fails in the comparison with the message's owner.
  for (const [stranger, refusal] of [
    ['stranger', 'Message not found'],
    [' ', 'Owner identity required'],
  ] as const) {
    const save = repository.updateMessageMediaStorage(stranger, id, 'key', day(2));
    await expect(save).rejects.toThrow(refusal);
  }
  expect(await repository.messageOfAnyOwner(id)).toEqual(message);

  const stored = await repository.updateMessageMediaStorage(owner, id, 'key', day(2));
  expect(stored.media).toEqual({ ...file, available: true, expiresAt: day(2) });
  const { fileName, mimeType } = file;
  expect(await repository.getMessageMediaStorage(owner, id)).toEqual({
    storageKey: 'key',
    fileName,
    mimeType,
  });
  expect(await repository.getMessageMediaStorage('stranger', id)).toBeNull();
  // A copy is due from the very millisecond of its end, since the comparison is `<=`. The list
  // spans all owners, so these exact results need a database where no other test leaves a copy due
  // by 2 May.
  expect(await repository.listExpiredMessageMedia('2024-05-01T23:59:59.999Z')).toEqual([]);
  expect(await repository.listExpiredMessageMedia(day(2))).toEqual([{ id, storageKey: 'key' }]);
  // A stranger's clearing matches no row and ends without an error, unlike the save above, so only
  // reading the message again shows that nothing changed.
  await repository.clearMessageMediaStorage('stranger', id);
  expect(await repository.messageOfAnyOwner(id)).toEqual(stored);
  await repository.clearMessageMediaStorage(owner, id);
  expect(await repository.messageOfAnyOwner(id)).toEqual(message);
  // New metadata leaves the storage key alone, so a cleared message stays unavailable.
  const { media } = await repository.updateMessageMediaMetadata(id, { ...file, sizeBytes: 4 });
  expect(media).toMatchObject({ sizeBytes: 4, available: false });
});

test('a revoked message takes no attachment', async () => {
  const { owner, message } = await messageWithOwner();
  const { id } = message;
  const revoked = await repository.markMessageRevoked(id);
  // Both updates ask for `revoked_at IS NULL`, match no row and return the revoked message as it
  // is. Nothing is thrown, so a caller has to look at the result.
  expect(await repository.updateMessageMediaStorage(owner, id, 'key', day(2))).toEqual(revoked);
  expect(await repository.updateMessageMediaMetadata(id, file)).toEqual(revoked);
  expect(await repository.getMessageMediaStorage(owner, id)).toBeNull();
});

test('each owner has a policy, which starts at 90 days', async () => {
  expect(await repository.getMediaRetentionPolicy(SHARED_PREFERENCES)).toMatchObject({
    mode: 'immediate',
    days: 0,
  });
  const initial = await repository.getMediaRetentionPolicy('anna');
  expect(initial).toMatchObject({ mode: 'days', days: 90 });
  expect(await repository.getMediaRetentionPolicy('anna')).toEqual(initial);
  const changed = await repository.updateMediaRetentionPolicy('immediate', 0, 'anna');
  expect(await repository.getMediaRetentionPolicy('anna')).toEqual(changed);
  expect(await repository.getMediaRetentionPolicy('ben')).toMatchObject({ mode: 'days', days: 90 });
});

test('a longer policy keeps the copies longer, a shorter one changes nothing', async () => {
  // Only `Date` stands still; timers stay real, so work that waits on them can go on.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(day(1)) });
  const { chat, owner, message } = await messageWithOwner();
  const withoutCopy = await buildMessage(database, chat, { media: file });
  const other = (await messageWithOwner()).message;
  // Saving compares the owner, so each copy is saved under its own.
  for (const { id } of [message, other])
    await repository.updateMessageMediaStorage(
      await repository.getMessageOwnerUserId(id),
      id,
      'key',
      day(11),
    );
  const expiry = async (id: string) => (await repository.messageOfAnyOwner(id))?.media?.expiresAt;
  // Five days from 1 May end on 6 May, before the 11 May already promised; 20 days end on 21 May
  // and win.
  await repository.extendRetainedMedia(owner, 5);
  expect(await expiry(message.id)).toBe(day(11));
  await repository.extendRetainedMedia(owner, 20);
  expect(await expiry(message.id)).toBe(day(21));
  // Another owner's copy keeps its end, and a message without a copy gets none.
  expect([await expiry(other.id), await expiry(withoutCopy.id)]).toEqual([day(11), null]);
});

test('a copy without an end, as in an imported chat, gets the days of a longer policy from now on', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(day(1)) });
  const { owner, message } = await messageWithOwner();
  await attachImportedFile(database, message.id, { name: 'offer.pdf', sizeBytes: 3, storageKey: 'key' });
  // Back to the real clock: 20 days counted from the import on 1 May 2024 would be over, and the
  // copy would be listed at once.
  vi.useRealTimers();
  await repository.extendRetainedMedia(owner, 20);
  const soon = new Date(chatTime() + 19 * 86_400_000).toISOString();
  // Looks for this one message, since copies from the test before are due by these times too.
  const isListed = async (time: string) =>
    (await repository.listExpiredMessageMedia(time)).some(({ id }) => id === message.id);
  // The second answer matters as well: a copy without an end is not listed at any time, because
  // NULL fails `<=`.
  expect([await isListed(soon), await isListed('2099-01-01T00:00:00.000Z')]).toEqual([false, true]);
});
