/*
 * Takes one training profile through saving, use, saving over, listing and deletion against a test
 * database. The steps build on each other: the row saved first is the one that is later counted,
 * overwritten and removed. Calls under a foreign owner are mixed in to show that they change
 * nothing.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { bindStores } from '../bind-stores.ts';
import type { NewTrainingProfile } from './training-profiles.ts';
import { trainingProfiles } from './training-profiles.ts';

const database = await testDatabase();
const store = bindStores(database, trainingProfiles);

test('a profile trained again keeps its owner and its first time; its uses are counted', async () => {
  const { ownerUserId, id: accountId, name } = await buildAccount(database);
  const owner = ownerUserId ?? '';
  // Forty examples as long as training keeps them.
  const example = { conversationId: 'c', occurredAt: '2024-05-01T08:00:00.000Z', inbound: '价'.repeat(600) };
  const examples = Array.from({ length: 40 }, () => ({ ...example, reply: '好'.repeat(600) }));
  // `profile` is declared below, which works because the test body runs after the whole module has
  // been evaluated.
  const first = await store.saveTrainingProfile({ ...profile, ownerUserId: owner, accountId, examples });
  // A new row gets `createdAt` and `updatedAt` from one reading of the clock, so the two must be
  // equal.
  expect(first).toEqual({
    ...profile,
    ownerUserId: owner,
    accountId,
    accountName: name,
    examples,
    hitCount: 0,
    lastHitAt: null,
    inputFingerprint: null,
    createdAt: first.updatedAt,
    updatedAt: expect.any(String),
  });

  await store.recordTrainingProfileHit('a stranger', first.id);
  // The count is raised inside the SQL statement, so two hits at once give 2, and the stranger's
  // earlier hit matched no row.
  await Promise.all([1, 2].map(() => store.recordTrainingProfileHit(owner, first.id)));
  const used = await store.getTrainingProfile(owner, first.id);
  expect(used).toEqual({ ...first, hitCount: 2, lastHitAt: expect.any(String) });
  if (!used) return;
  // On a known id only the content columns are written, so the foreign owner given here is
  // ignored.
  const again = await store.saveTrainingProfile({ ...used, ownerUserId: 'a stranger', tone: '友好' });
  expect(again).toEqual({ ...used, tone: '友好', updatedAt: expect.any(String) });

  // Saved last but trained a month before the first one, so it must be listed second.
  const older = { ...profile, id: randomUUID(), ownerUserId: owner, trainedAt: '2024-04-01T08:00:00.000Z' };
  await store.saveTrainingProfile(older);
  const listed = await store.listTrainingProfiles(owner);
  expect(listed.map(({ id }) => id)).toEqual([first.id, older.id]);
  const remove = (by: string) => store.deleteTrainingProfile(by, first.id);
  // The calls run one after another; the owner's second one finds the row gone.
  expect([await remove('a stranger'), await remove(owner), await remove(owner)]).toEqual([
    false,
    true,
    false,
  ]);
});

const profile: NewTrainingProfile = {
  id: randomUUID(),
  ownerUserId: '',
  accountId: null,
  name: 'Anna',
  status: 'ready',
  engine: 'rules',
  model: null,
  sampleCount: 40,
  exchangeCount: 50,
  conversationCount: 2,
  messageCount: 120,
  languages: ['en', 'zh'],
  tone: '简短',
  summary: '',
  guidelines: ['Answer first'],
  signaturePhrases: [],
  guardrails: ['No discounts'],
  examples: [],
  sourceFrom: '2024-01-01T00:00:00.000Z',
  sourceTo: null,
  error: null,
  trainedAt: '2024-05-01T08:00:00.000Z',
};
