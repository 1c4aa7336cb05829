/*
 * Follows translations from request through lease to result, failure or correction by the user,
 * against one test database. Each test builds its own message, so the rows do not meet. Leases and
 * rest periods are measured by comparing stored times with the clock, which is why the tests hold
 * the date still and move it by hand.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Translation } from '../../../shared/types.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';

const repository = new Repository(await testDatabase());

// Only `Date` is faked; real timers keep running, so whatever the database waits for still
// happens.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());
const pass = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);

async function messageToTranslate() {
  const { database } = repository;
  const chat = await buildConversation(database);
  const message = await buildMessage(database, chat);
  const owner = (await repository.getMessageOwnerUserId(message.id)) ?? '';
  const profile = await repository.createAiProfile({
    name: 'Models',
    kind: 'mock',
    model: 'm-1',
    ownerUserId: null,
  });
  // Message, language and profile stay the same, so two requests differ at most in their model.
  const request = (model = 'm-1') =>
    repository.createPendingTranslation({
      messageId: message.id,
      sourceLanguage: 'en',
      targetLanguage: 'zh-CN',
      profileId: profile.id,
      model,
      trigger: 'automatic',
    });
  return { message, owner, request };
}

/** One attempt from its lease to its result. */
async function translate({ id }: Translation, text: string) {
  const attempt = randomUUID();
  // An automatic claim, which must succeed here: without the lease the result below would not be
  // written.
  expect(await repository.claimTranslation(id, attempt, false)).toBe(true);
  return repository.completeTranslation(id, text, 7, attempt);
}

test('each model translates a message once, until the user corrects a translation', async () => {
  const { message, owner, request } = await messageToTranslate();
  // All three may find nothing and try to insert, but the unique combination of message, language,
  // profile and prompt version lets one row through, which all then read.
  const [pending, ...same] = await Promise.all([request(), request(), request()]);
  expect(same).toEqual([pending, pending]);
  expect(pending).toMatchObject({ status: 'pending', translatedText: null, trigger: 'automatic' });
  const translated = await translate(pending, '你好');
  expect(translated).toMatchObject({ status: 'translated', translatedText: '你好', tokenUsage: 7 });
  expect(await request()).toEqual(translated);
  // The clock stands still otherwise, and both rows would be created at the same time.
  pass(1);
  const other = await request('m-2');
  expect(other.id).not.toBe(pending.id);

  // Each case breaks one condition: a foreign owner, the wrong message, and a translation that is
  // still pending.
  for (const [id, messageId, stranger] of [
    [pending.id, message.id, 'stranger'],
    [pending.id, 'another', owner],
    [other.id, message.id, owner],
  ] as const) {
    expect(await repository.editTranslation(stranger, id, messageId, '改')).toBeNull();
  }
  const edited = await repository.editTranslation(owner, pending.id, message.id, '您好');
  expect(edited).toMatchObject({ translatedText: '您好', editedByUser: true });
  // The corrected text now wins for the second model too, although that model has a row of its
  // own.
  expect(await request('m-2')).toEqual(edited);
  // Even a manual claim is refused once the user has edited the text.
  expect(await repository.claimTranslation(pending.id, randomUUID(), true)).toBe(false);
  expect(await repository.messageOfAnyOwner(message.id)).toMatchObject({ translations: [edited, other] });
  await repository.markMessageRevoked(message.id);
  expect(await repository.editTranslation(owner, pending.id, message.id, '改')).toBeNull();
});

test('of many attempts one gets the lease, and loses it when it does not answer', async () => {
  const { id } = await (await messageToTranslate()).request();
  const attempts = Array.from({ length: 10 }, () => randomUUID());
  const claims = await Promise.all(attempts.map((attempt) => repository.claimTranslation(id, attempt, true)));
  expect(claims.filter(Boolean)).toHaveLength(1);
  const holder = attempts[claims.indexOf(true)] ?? '';
  // Claiming again with the same attempt id succeeds because the attempt still holds the lease. It
  // does not extend it: the update matches no row, so `updated_at` stays as it was.
  expect(await repository.claimTranslation(id, holder, true)).toBe(true);

  const successor = randomUUID();
  pass(89);
  // After 89 seconds the lease still holds, and a manual request does not break it.
  expect(await repository.claimTranslation(id, successor, true)).toBe(false);
  pass(2);
  // At 91 seconds the lease has run out, and an automatic attempt may take over.
  expect(await repository.claimTranslation(id, successor, false)).toBe(true);
  // The former holder's result and error are both dropped; it gets back the row as it stands,
  // pending for the successor.
  expect(await repository.completeTranslation(id, 'late', 1, holder)).toMatchObject({ status: 'pending' });
  expect(await repository.failTranslation(id, 'late', holder)).toMatchObject({ status: 'pending' });
  const text = { status: 'translated', translatedText: '你好' };
  expect(await repository.completeTranslation(id, '你好', 1, successor)).toMatchObject(text);
  // The row is no longer pending, so a repeated answer leaves the first text in place.
  expect(await repository.completeTranslation(id, 'again', 1, successor)).toMatchObject(text);
  expect(await repository.claimTranslation(id, successor, true)).toBe(false);
  expect(await repository.completeTranslation('missing', '', 0)).toBeNull();
});

test('a failed translation rests for half a minute, unless the user asks for it', async () => {
  const { id } = await (await messageToTranslate()).request();
  // Makes one attempt that fails if it gets the lease, and tells whether it got it.
  const fail = async (manual: boolean) => {
    const attempt = randomUUID();
    const claimed = await repository.claimTranslation(id, attempt, manual);
    if (claimed) await repository.failTranslation(id, 'No answer', attempt);
    return claimed;
  };
  expect(await fail(false)).toBe(true);
  expect(await repository.getTranslation(id)).toMatchObject({ status: 'failed', error: 'No answer' });
  // Claimed at the very moment of the first failure: a manual claim skips the rest period, and
  // failing again starts a new one.
  expect(await fail(true)).toBe(true);
  pass(29);
  // 29 seconds after the failure an automatic attempt is still too early; two seconds later it is
  // let in.
  expect(await fail(false)).toBe(false);
  pass(2);
  expect(await repository.claimTranslation(id, randomUUID(), false)).toBe(true);
  // The new claim has already cleared the old error, before any result is in.
  expect(await repository.getTranslation(id)).toMatchObject({ status: 'pending', error: null });
});
