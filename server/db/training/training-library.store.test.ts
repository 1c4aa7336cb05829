/*
 * Tests the training library together with the knowledge base subscriptions, because the
 * subscribed ids decide which entries a reply may use. Both stores are bound to one shared
 * database, and the tests stay apart by creating new owners instead of emptying tables. `entry`
 * supplies a complete active entry, so a test spells out only the fields it is about.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { bindStores } from '../bind-stores.ts';
import { knowledgeSubscriptions } from './knowledge-subscriptions.ts';
import {
  type NewLibraryEntry,
  trainingLibrary,
  trainingLibraryKind,
  trainingLibrarySource,
  trainingLibraryStatus,
} from './training-library.ts';

const database = await testDatabase();
const store = bindStores(database, knowledgeSubscriptions, trainingLibrary);

test('a reply draws on the own ungrouped entries and on the knowledge bases that are switched on', async () => {
  const [anna, ben] = [randomUUID(), randomUUID()];
  // Two accounts belong to the first owner and one to the second, so an entry can be bound to the
  // account in use, to another one of the same owner, or to a foreign one.
  const [annas, second, bens] = await Promise.all(
    [anna, anna, ben].map((ownerUserId) => buildAccount(database, { ownerUserId })),
  );
  // The owner's random id in the names keeps entries of other tests out of these knowledge bases,
  // which are shared across owners.
  const [a, b] = [`A ${anna}`, `B ${anna}`];
  // The highest priority comes first, so the answers are listed in this order.
  const entries: [string, string, Partial<NewLibraryEntry>][] = [
    [anna, 'own', {}],
    [anna, 'own, one account', { accountId: annas?.id ?? null }],
    [anna, 'own, other account', { accountId: second?.id ?? null }],
    [anna, 'own in A', { kbId: a }],
    [anna, 'own in B', { kbId: b }],
    [anna, 'switched off', { enabled: false }],
    [anna, 'in review', { kbId: a, status: 'candidate' }],
    [ben, "Ben's", {}],
    [ben, "Ben's in A", { kbId: a }],
    [ben, "Ben's in A, one account", { kbId: a, accountId: bens?.id ?? null }],
    [ben, "Ben's in B", { kbId: b }],
    [ben, "Ben's in A, dropped", { kbId: a, status: 'archived' }],
  ];
  // Priorities run from 100 for the first entry down to 89 for the twelfth, which fixes the order
  // of the results without relying on the update time.
  for (const [index, [ownerUserId, answer, given]] of entries.entries())
    await store.saveTrainingLibraryEntry(entry({ ownerUserId, answer, priority: 100 - index, ...given }));

  const own = ['own', 'own, one account', 'own, other account'];
  // Each case holds the list to store, the account, the expected answers and the number skipped.
  // With an empty list, five own entries pass the SQL and the two in A and B are then left out,
  // hence 2. Entries bound to another account are already dropped by the SQL and do not count: in
  // the fourth case only 'own in B' is skipped, hence 1.
  const cases: [string[] | undefined, string | undefined, string[], number][] = [
    [undefined, undefined, [...own, 'own in A', 'own in B'], 0],
    [[], undefined, own, 2],
    [[a], undefined, [...own, 'own in A', "Ben's in A", "Ben's in A, one account"], 1],
    [[a], annas?.id, ['own', 'own, one account', 'own in A', "Ben's in A"], 1],
    [
      [b, a],
      bens?.id,
      ['own', 'own in A', 'own in B', "Ben's in A", "Ben's in A, one account", "Ben's in B"],
      0,
    ],
  ];
  for (const [pushed, accountId, answers, skippedByScope] of cases) {
    // The case without a list has to come first, since an owner keeps at least one row after any
    // replacement.
    if (pushed) await store.replaceTrainingKbSubscriptions(anna, pushed);
    const rows = await store.listTrainingKbSubscriptionRows(anna);
    // The row with an empty id still counts for `configured`, but is no knowledge base and is
    // filtered out of the ids.
    const scope = { configured: rows.length > 0, enabledKbIds: rows.filter(Boolean), accountId };
    const found = await store.listResolvableTrainingLibraryEntries(anna, scope);
    expect({ ...found, entries: found.entries.map(({ answer }) => answer) }).toEqual({
      entries: answers,
      skippedByScope,
    });
  }
});

test('a list of knowledge bases replaces the last one whole, also when two arrive at once', async () => {
  const owner = randomUUID();
  expect(await store.listTrainingKbSubscriptionRows(owner)).toEqual([]);
  // Ids are trimmed before duplicates are removed, so ' a ' and 'a' become one, and blank or null
  // ones are dropped. The answer keeps the order of first appearance, while the stored list is
  // read back sorted.
  expect(await store.replaceTrainingKbSubscriptions(owner, ['b', ' a ', 'a', '', null])).toEqual(['b', 'a']);
  expect(await store.listTrainingKbSubscriptionRows(owner)).toEqual(['a', 'b']);
  expect(await store.replaceTrainingKbSubscriptions(owner, [' '])).toEqual([]);
  // The one empty id tells a list with nothing in it from no list at all, which read as `[]`
  // above.
  expect(await store.listTrainingKbSubscriptionRows(owner)).toEqual(['']);

  for (let round = 0; round < 5; round++) {
    // The second list has 0, 1, 2, 0 and 1 ids over the five rounds, so an empty list takes part
    // in the race too.
    const lists = [['a', 'b'], ['c', 'd'].slice(0, round % 3)];
    await Promise.all(lists.map((list) => store.replaceTrainingKbSubscriptions(owner, list)));
    const stored = (await store.listTrainingKbSubscriptionRows(owner)).filter(Boolean);
    // Either list may win, but it has to be stored whole; a mixture such as a, b and c would match
    // neither.
    expect(lists).toContainEqual(stored);
  }
});

test('an edited entry keeps its owner, its first time and what was counted since', async () => {
  const { ownerUserId, id: accountId, name } = await buildAccount(database);
  const first = await store.saveTrainingLibraryEntry(entry({ ownerUserId: ownerUserId ?? '', accountId }));
  // An empty call returns before any SQL is built, as an `IN ()` without values would be a syntax
  // error.
  await store.bumpTrainingLibraryHits([]);
  // The repeated id counts once and the blank one is dropped, so the hit count becomes 1. An
  // adoption also counts as a hit, and both times come from the same parameter.
  await store.bumpTrainingLibraryHits([first.id, first.id, ''], { adopted: true });
  const used = await store.getTrainingLibraryEntry(ownerUserId, first.id);
  expect(used).toEqual({
    ...first,
    accountName: name,
    hitCount: 1,
    adoptedCount: 1,
    lastHitAt: expect.any(String),
    lastAdoptedAt: used?.lastHitAt,
  });

  // The foreign owner and the hit count of 0 in this entry have no effect, because the upsert
  // updates just the content columns of an existing row. `accountId` is content, so the default
  // null does clear it.
  const edited = { ...entry({ ownerUserId: 'a stranger' }), id: first.id, answer: 'CIF', tags: ['价格'] };
  expect(await store.saveTrainingLibraryEntry(edited)).toEqual({
    ...used,
    accountId: null,
    accountName: null,
    answer: 'CIF',
    tags: ['价格'],
    updatedAt: expect.any(String),
  });

  const assign = (kbId: string) => store.assignTrainingLibraryEntryKb(ownerUserId ?? '', first.id, kbId);
  // The awaits run from left to right: an empty id is refused, 'A' is set, and 'B' is refused
  // because the entry is already grouped.
  expect([await assign(''), await assign('A'), await assign('B')]).toEqual([false, true, false]);
  const remove = (owner: string) => store.deleteTrainingLibraryEntry(owner, first.id);
  expect([await remove('a stranger'), await remove(ownerUserId), await remove(ownerUserId)]).toEqual([
    false,
    true,
    false,
  ]);
});

test('a review confirms or drops candidates, and dropped ones are still known', async () => {
  const ownerUserId = randomUUID();
  const candidate = { ownerUserId, enabled: false, status: 'candidate', verified: false } as const;
  const { id } = await store.saveTrainingLibraryEntry(entry({ ...candidate, fingerprint: 'f1' }));
  const stranger = randomUUID();
  const other = await store.saveTrainingLibraryEntry(entry({ ...candidate, ownerUserId: stranger }));
  // Passes a repeated, a blank and a foreign id along with the right one, so a count of 1 shows
  // that only the owner's entry was changed, and once.
  const review = (status: 'active' | 'archived') =>
    store.setTrainingLibraryStatus(ownerUserId, [id, id, '', other.id], status, status === 'active');
  const listed = async (status?: string) =>
    (await store.listTrainingLibraryEntries(ownerUserId, { status })).length;

  expect([await listed(), await listed('candidate'), await listed('all')]).toEqual([0, 1, 1]);
  // The second review finds status, switch and confirmation as wanted and skips the UPDATE, so it
  // counts 0.
  expect([await review('active'), await review('active'), await listed()]).toEqual([1, 0, 1]);
  expect([await review('archived'), await listed()]).toEqual([1, 0]);
  // `verified` stays true after archiving: only activation sets it, and other reviews carry the
  // old value over.
  expect(await store.findTrainingLibraryByFingerprint(ownerUserId, 'f1')).toMatchObject({
    id,
    status: 'archived',
    enabled: false,
    verified: true,
  });
  // Equality with the entry as first saved includes `updatedAt`, so the foreign id was not even
  // touched.
  expect(await store.getTrainingLibraryEntry(stranger, other.id)).toEqual(other);
});

test('lists are narrowed by kind, account and switch; unknown words in old rows have a meaning', async () => {
  const { ownerUserId, id: accountId } = await buildAccount(database);
  const owner = ownerUserId ?? '';
  for (const given of [
    { answer: 'qa', priority: 3 },
    { answer: 'off', kind: 'policy', enabled: false, priority: 2 },
    { answer: 'bound', kind: 'snippet', accountId, priority: 1 },
  ] as const)
    await store.saveTrainingLibraryEntry(entry({ ownerUserId: owner, ...given }));
  const answers = async (filter: Parameters<typeof store.listTrainingLibraryEntries>[1]) =>
    (await store.listTrainingLibraryEntries(owner, filter)).map(({ answer }) => answer);
  expect(await answers({})).toEqual(['qa', 'off', 'bound']);
  // The order follows the priority, not the order of the kinds asked for, and the blank kind is
  // ignored.
  expect(await answers({ kinds: ['snippet', 'policy', ''] })).toEqual(['off', 'bound']);
  // 'off' fails the switch and 'bound' belongs to a different account, while 'qa' has no account
  // and so serves any.
  expect(await answers({ enabledOnly: true, accountId: 'another' })).toEqual(['qa']);

  // Words are trimmed and lowercased before they are compared, and each function falls back to its
  // own default. 'Profile' is therefore a known source, but reads as 'qa' for a kind and 'active'
  // for a status.
  const words = [' Snippet', 'Profile', 'ARCHIVED ', 'letter', null];
  expect(words.map(trainingLibraryKind)).toEqual(['snippet', 'qa', 'qa', 'qa', 'qa']);
  expect(words.map(trainingLibrarySource)).toEqual(['manual', 'profile', 'manual', 'manual', 'manual']);
  expect(words.map(trainingLibraryStatus)).toEqual(['active', 'active', 'archived', 'active', 'active']);
});

/**
 * `given` is spread last, so a test can override any default, the id included. Only the owner has
 * no default.
 */
const entry = (given: Partial<NewLibraryEntry> & { ownerUserId: string }): NewLibraryEntry => ({
  id: randomUUID(),
  accountId: null,
  kind: 'qa',
  question: '',
  answer: 'FOB',
  tags: [],
  languages: [],
  priority: 100,
  enabled: true,
  status: 'active',
  source: 'manual',
  verified: true,
  hitCount: 0,
  fingerprint: '',
  ...given,
});
