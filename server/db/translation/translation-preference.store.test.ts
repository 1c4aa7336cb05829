/*
 * Checks how an owner's translation preference comes into being from the shared one, how its
 * provider is resolved on reading, and how patches are applied. The first three tests use one
 * database and keep apart by using different owners, though the shared row they start from carries
 * over from test to test. The last test needs a database of its own, because it empties the table.
 */
import { expect, test } from 'vitest';
import { emptyDatabase, testDatabase } from '../../../test/engines/test-database.ts';
import { migrate } from '../migrations/migrate.ts';
import { SHARED_PREFERENCES } from '../records.ts';
import { Repository } from '../repository.ts';

const repository = new Repository(await testDatabase());

test('an owner starts with the shared preference and changes only their own', async () => {
  const demo = { name: 'Demo', kind: 'mock', model: 'm-1', ownerUserId: 'anna' } as const;
  const { id: providerId } = await repository.createAiProfile(demo);
  const shared = { autoTranslate: true, targetLanguage: 'en', providerId, crmAutoCreate: true };
  await repository.updateTranslationPreference(
    { ...shared, showTranslationSource: true },
    SHARED_PREFERENCES,
  );
  // The copy leaves out `showTranslationSource`, so the owner starts with false although the
  // shared row says true.
  const initial = { ...shared, showTranslationSource: false };
  // Three first reads at once all try to create the row; one insert wins and all three read it
  // back.
  const first = await Promise.all([1, 2, 3].map(() => repository.getTranslationPreference('anna')));
  expect(first).toEqual([initial, initial, initial]);

  const changed = { ...initial, providerId: null };
  // Null is a value to be stored here, unlike a field that is left out.
  expect(await repository.updateTranslationPreference({ providerId: null }, 'anna')).toEqual(changed);
  expect(await repository.getTranslationPreference('anna')).toEqual(changed);
  expect(await repository.getTranslationPreference(SHARED_PREFERENCES)).toEqual({
    ...shared,
    showTranslationSource: true,
  });
});

test("the demo's translator gives way to the owner's own model, and so does that of another owner", async () => {
  const create = (ownerUserId: string, kind: 'mock' | 'openai') =>
    repository.createAiProfile({
      name: kind,
      kind,
      model: 'm',
      baseUrl: 'https://models.test/v1',
      ownerUserId,
    });
  const chosen = async (owner: string) => (await repository.getTranslationPreference(owner)).providerId;
  const { id: providerId } = await create('cai', 'mock');
  await repository.updateTranslationPreference({ providerId }, SHARED_PREFERENCES);
  // Cai owns the mock model and has no other yet, so it stands; for Dora it is somebody else's and
  // reads as null.
  expect([await chosen('cai'), await chosen('dora')]).toEqual([providerId, null]);

  const { id: own } = await create('cai', 'openai');
  // Nothing was written to Cai's preference in between: the provider is judged anew at each read.
  expect(await chosen('cai')).toBeNull();
  await repository.updateTranslationPreference({ providerId: own }, 'cai');
  expect(await chosen('cai')).toBe(own);
});

test('two fields changed at the same moment both stay changed', async () => {
  // Creates the row first, so that the three patches compete over an existing one.
  await repository.getTranslationPreference('ben');
  const patches = [{ targetLanguage: 'de' }, { crmAutoCreate: true }, { showTranslationSource: true }];
  await Promise.all(patches.map((patch) => repository.updateTranslationPreference(patch, 'ben')));
  expect(await repository.getTranslationPreference('ben')).toMatchObject(Object.assign({}, ...patches));
});

test('without the shared preference there is none to start with', async () => {
  const database = await emptyDatabase();
  await migrate(database);
  await database.query('DELETE FROM translation_preferences');
  // Not awaited here, so that the rejection reaches the `rejects` check below.
  const start = new Repository(database).getTranslationPreference('anna');
  await expect(start).rejects.toThrow('Translation preference is not initialized');
});
