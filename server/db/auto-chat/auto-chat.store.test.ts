/*
 * Checks the auto-chat stores for settings, candidates and drafts together against a real test
 * database. `bindStores` supplies the database handle, so the tests call the store methods without
 * their first argument. The first test follows settings from the owner's row to an account's own
 * row, the second decides which chats wait for an answer, and the third takes a draft from skipped
 * to sent. The tests share one database, and the first and third keep apart by random owner ids.
 * Within a test the order of steps matters, because later expectations build on rows that earlier
 * calls wrote.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { bindStores } from '../bind-stores.ts';
import { autoChatCandidates } from './auto-chat-candidates.ts';
import type { NewAutoChatDraft } from './auto-chat-drafts.ts';
import { autoChatDrafts } from './auto-chat-drafts.ts';
import { autoChatSettings } from './auto-chat-settings.ts';

const database = await testDatabase();
const store = bindStores(database, autoChatCandidates, autoChatDrafts, autoChatSettings);

test("an account has its owner's settings until it gets its own", async () => {
  const owner = randomUUID();
  // Both calls may find no row and try to insert one. The insert gives way on owner and account,
  // and each call then reads the row that stands, so the two ids must agree.
  const [first, same] = await Promise.all([1, 2].map(() => store.getAutoChatSettings(owner, 'account')));
  // `getAutoChatSettings` inserts only the ids, two empty lists and a time. Values such as 40, 5,
  // 8, 22 and 0.6 therefore come from the table's column defaults, and changing those breaks this
  // expectation. `accountId` is null although an account was asked for, since the owner's row
  // answered.
  expect(first).toEqual({
    id: same?.id,
    ownerUserId: owner,
    accountId: null,
    enabled: false,
    mode: 'off',
    engine: 'auto',
    profileId: null,
    providerId: null,
    cliModel: '',
    cliEffort: '',
    language: 'auto',
    tone: '',
    dailyLimit: 40,
    minIntervalMinutes: 5,
    activeHoursStart: 8,
    activeHoursEnd: 22,
    timezone: 'Asia/Shanghai',
    escalateKeywords: [],
    guardrails: [],
    confidenceThreshold: 0.6,
    lastRunAt: null,
    updatedAt: expect.any(String),
  });
  // Only narrows the type: had `first` been undefined, the expectation above would have thrown
  // already.
  if (!first) return;

  // The account has no row yet, so this update matches nothing. The later checks that
  // `own.lastRunAt` is null and that another account still gets exactly `first` prove that the
  // owner's row was not stamped instead.
  await store.touchAutoChatSettings(owner, 'account');
  const choices = { enabled: true, mode: 'draft', profileId: owner, escalateKeywords: ['退款'] } as const;
  // Copies the owner's settings into a row for the account, which needs a fresh id because
  // `first.id` belongs to the owner's row. The keywords are written out again since `as const`
  // makes them readonly, which the parameter type does not accept.
  const own = await store.saveAutoChatSettings({
    ...first,
    ...choices,
    escalateKeywords: ['退款'],
    confidenceThreshold: 0.85,
    id: randomUUID(),
    accountId: 'account',
  });
  expect(own).toMatchObject({ ...choices, accountId: 'account', confidenceThreshold: 0.85, lastRunAt: null });
  // Both rows match this lookup, and the descending order puts 'account' before the empty account
  // id of the owner's row. For 'other' only the owner's row matches.
  expect(await store.getAutoChatSettings(owner, 'account')).toEqual(own);
  expect(await store.getAutoChatSettings(owner, 'other')).toEqual(first);
  expect(await store.listEnabledAutoChatSettings(owner)).toEqual([own]);

  await store.touchAutoChatSettings(owner, 'account');
  // The owner's id doubles as the profile id here, because `choices` stored it in `profileId`; the
  // method looks for the profile, not the owner.
  await store.clearAutoChatProfileReference(owner);
  // Writes past the store to get a value that it would not write itself. Reading trims and
  // lowercases ' CLI ' to 'cli'.
  await database.query("UPDATE auto_chat_settings SET engine = ' CLI ' WHERE id = $1", [own.id]);
  const touched = await store.getAutoChatSettings(owner, 'account');
  expect(touched).toMatchObject({ profileId: null, engine: 'cli', lastRunAt: expect.any(String) });
  // The new id is ignored, as the row for this owner and account exists: the result keeps the id
  // and `lastRunAt` of `touched`.
  const again = await store.saveAutoChatSettings({ ...touched, id: randomUUID(), enabled: false });
  expect(again).toEqual({ ...touched, enabled: false, updatedAt: expect.any(String) });
});

test('a chat is a candidate while the customer has the last word', async () => {
  const { ownerUserId, id: accountId } = await buildAccount(database);
  // The minute is not padded, so it needs two digits to give a valid time.
  const at = (minute: number) => `2024-05-01T10:${minute}:00.000Z`;
  const question = { occurredAt: at(10) };
  const answer = { direction: 'outbound', occurredAt: at(15) } as const;
  // The keys become contact names, by which the result is checked. A system message after the
  // answer does not reopen a chat, and a failed answer still closes it. An imported answer does
  // not close it, and an imported question does not open it. When question and answer share a
  // time, the chat counts as open.
  const chats = {
    'no answer': [question],
    answered: [question, answer],
    'asked again': [question, answer, { occurredAt: at(20) }],
    thanked: [question, answer, { occurredAt: at(20), messageType: 'system', body: '[回应 w1] 👍' }],
    'answer failed': [question, { ...answer, status: 'failed' }],
    'answer imported': [question, { ...answer, body: 'Imported' }],
    'question imported': [{ ...question, body: 'Imported' }],
    'too old': [{ occurredAt: '2024-04-01T10:00:00.000Z' }],
    'both at once': [question, { ...answer, occurredAt: at(10) }],
  } as const;
  for (const [displayName, messages] of Object.entries(chats)) {
    const contact = await buildContact(database, { accountId, displayName });
    const conversation = await buildConversation(database, contact);
    for (const message of messages) await buildMessage(database, conversation, message);
  }
  // Sets the flag afterwards, with the body 'Imported' serving as the marker for the messages that
  // need it.
  await database.query("UPDATE messages SET imported = true WHERE body = 'Imported'");

  // The limit equals the time of the first questions, so 'no answer' is found only if the bound is
  // inclusive.
  const since = { sinceIso: at(10) };
  const candidates = await store.listAutoChatCandidates(ownerUserId ?? '', since);
  // Sorted by name because three of the four questions share 10:10 and have no fixed order among
  // themselves. `map` returns a new array, so `candidates` keeps the order of the store for the
  // next check.
  expect(candidates.map(({ contactName }) => contactName).sort()).toEqual([
    'answer imported',
    'asked again',
    'both at once',
    'no answer',
  ]);
  // The latest question comes first: 10:20 goes before 10:10. The limit of 1 further down must
  // therefore return this same chat.
  expect(candidates[0]).toMatchObject({
    contactName: 'asked again',
    accountId,
    accountName: 'Sales',
    accountProvider: 'whatsapp_web',
    inboundBody: 'Hello',
    inboundAt: at(20),
  });
  const list = (owner: string, filter: { accountId?: string; limit?: number }) =>
    store.listAutoChatCandidates(owner, { ...since, ...filter });
  expect(await list(ownerUserId ?? '', { accountId, limit: 1 })).toEqual([candidates[0]]);
  expect(await list(ownerUserId ?? '', { accountId: 'other' })).toEqual([]);
  expect(await list('a stranger', {})).toEqual([]);
});

test('a message has one draft, which a new run replaces and a send completes', async () => {
  const conversation = await buildConversation(database);
  const ownerUserId = randomUUID();
  const draft: NewAutoChatDraft = {
    ownerUserId,
    accountId: conversation.accountId,
    conversationId: conversation.id,
    inboundMessageId: 'question',
    inboundBody: '价'.repeat(30_000),
    body: '',
    status: 'skipped',
    mode: 'draft',
    confidence: 0,
    reason: '不在工作时间',
    engine: 'rules',
    model: null,
    profileId: null,
    runDate: '2024-03-01',
  };
  const skipped = await store.createAutoChatDraft(draft);
  const ids = Array.from({ length: 25 }, (_, index) => `entry ${index}`);
  // Same conversation and same inbound message, so this overwrites the skipped draft and keeps its
  // id.
  const pending = await store.createAutoChatDraft({
    ...draft,
    inboundBody: 'Price?',
    body: 'FOB 12 USD',
    status: 'pending',
    confidence: 0.85,
    reason: '价'.repeat(600),
    libraryEntryIds: ['', ...ids],
  });
  // The reason is cut from 600 to 512 characters. Of the 26 entry ids the empty one is dropped
  // before the list is cut to 20, which leaves 'entry 0' to 'entry 19'; cutting first would leave
  // 19.
  expect(pending).toMatchObject({
    id: skipped.id,
    contactName: 'Maria',
    contactPhone: conversation.contactPhone,
    body: 'FOB 12 USD',
    status: 'pending',
    confidence: 0.85,
    reason: '价'.repeat(512),
    libraryEntryIds: ids.slice(0, 20),
  });
  // Read by plain SQL to make sure that the day comes back as the same text, not as a date object
  // or a shifted day.
  const { rows } = await database.query('SELECT run_date FROM auto_chat_drafts WHERE id = $1', [pending.id]);
  expect(rows).toEqual([{ run_date: '2024-03-01' }]);

  const sentAt = '2024-03-01T10:00:00.000Z';
  // Sets up what the next update must keep and clear: `edited` stays true though it is not given
  // again, and 'No route' goes because `error` is null. A null `body`, in contrast, leaves the
  // text as it was.
  await store.updateAutoChatDraft(pending.id, { status: 'failed', error: 'No route', edited: true });
  const sent = await store.updateAutoChatDraft(pending.id, {
    body: null,
    status: 'sent',
    error: null,
    messageId: 'answer',
    sentAt,
  });
  expect(sent).toEqual({
    ...pending,
    status: 'sent',
    edited: true,
    messageId: 'answer',
    sentAt,
    updatedAt: expect.any(String),
  });
  expect(await store.updateAutoChatDraft('missing', { status: 'sent' })).toBeNull();

  // A draft that is still being sent must not count: the result stays 1. The bound includes the
  // moment of sending itself, and one millisecond later the count is 0.
  await store.createAutoChatDraft({ ...draft, inboundMessageId: 'second', status: 'sending' });
  const count = (since: string) => store.countAutoChatSendsSince(ownerUserId, since);
  expect([await count(sentAt), await count('2024-03-01T10:00:00.001Z')]).toEqual([1, 0]);
  expect(await store.getLastAutoChatSentAt(ownerUserId)).toBe(sentAt);
  expect(await store.getLastAutoChatSentAt('a stranger')).toBeNull();
  expect(await store.listAutoChatDrafts(ownerUserId)).toHaveLength(2);
  // The failed state was overwritten by the send, so this draft appears once, as sent.
  expect(await store.listAutoChatDrafts(ownerUserId, { statuses: ['sent', 'failed'] })).toEqual([sent]);
  expect(await store.getAutoChatDraft('a stranger', pending.id)).toBeNull();
  expect(await store.findAutoChatDraftByInbound(conversation.id, null)).toBeNull();
});
