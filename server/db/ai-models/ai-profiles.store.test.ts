import { afterEach, expect, test, vi } from 'vitest';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';

const repository = new Repository(await testDatabase());
afterEach(() => void vi.useRealTimers());

/** Each model service is a day younger than the one before. */
async function buildProfile(
  owner: string,
  kind: 'openai' | 'mock' = 'openai',
  baseUrl = 'https://ai.example',
) {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 });
  const sealed = { apiKeyCipher: 'sealed', apiKeyMask: '****1234' };
  return repository.createAiProfile({
    name: 'Models',
    kind,
    model: 'm-1',
    baseUrl,
    ownerUserId: owner,
    ...sealed,
  });
}

test('the default model service, by choice, test results and age', async () => {
  const older = await buildProfile('anna');
  const newer = await buildProfile('anna');
  const deleted = await buildProfile('anna');
  await repository.deleteAiProfile('anna', deleted.id);
  const unusable = [
    deleted,
    await buildProfile('anna', 'mock'),
    await buildProfile('anna', 'openai', ''),
    await buildProfile('ben'),
  ];
  const withoutUsableChoice = [
    ['untested', 'untested', newer],
    ['untested', 'failed', newer],
    ['untested', 'success', newer],
    ['failed', 'untested', newer],
    ['failed', 'failed', newer],
    ['failed', 'success', newer],
    ['success', 'untested', older],
    ['success', 'failed', older],
    ['success', 'success', newer],
  ] as const;
  for (const [olderTest, newerTest, expected] of withoutUsableChoice) {
    await repository.updateAiProfileTest(older.id, olderTest, null);
    await repository.updateAiProfileTest(newer.id, newerTest, null);
    for (const choice of [older, newer, ...unusable]) {
      await repository.saveDefaultAiProvider('anna', choice.id);
      const label = `older ${olderTest}, newer ${newerTest}, chosen ${[older, newer, ...unusable].indexOf(choice)}`;
      const chosen = unusable.includes(choice) ? expected : choice;
      expect(await repository.defaultAiProviderId('anna'), label).toBe(chosen.id);
    }
  }
});

test("an owner's first usable model service becomes the default, and a further one changes nothing", async () => {
  await buildProfile('cai', 'mock');
  expect(await repository.defaultAiProviderId('cai')).toBeNull();
  const first = await buildProfile('cai');
  const second = await buildProfile('cai');
  await repository.updateAiProfileTest(second.id, 'success', null);
  expect(await repository.defaultAiProviderId('cai')).toBe(first.id);
});

test('an edit asks for a new test, and a deletion leaves neither address nor key', async () => {
  const { id } = await buildProfile('dora');
  await repository.updateAiProfileTest(id, 'failed', 'No answer');
  const edit = {
    name: 'Ours',
    baseUrl: 'https://ai.example/v2/',
    model: 'm-2',
    apiKeyCipher: 'new',
    apiKeyMask: null,
  };
  expect(await repository.editAiProfile('ben', id, edit)).toBeNull();
  const edited = await repository.editAiProfile('dora', id, edit);
  expect(edited).toMatchObject({
    baseUrl: 'https://ai.example/v2/chat/completions',
    lastTestStatus: 'untested',
    lastTestError: null,
  });
  expect(await repository.listAiProfiles('dora')).toEqual([edited]);
  expect(edited).not.toHaveProperty('apiKeyCipher');
  await expect(repository.editAiProfile('dora', id, { ...edit, baseUrl: 'ftp://x' })).rejects.toThrow(
    '模型地址',
  );

  expect(await repository.deleteAiProfile('ben', id)).toBe(false);
  expect(await repository.deleteAiProfile('dora', id)).toBe(true);
  expect(await repository.deleteAiProfile('dora', id)).toBe(false);
  expect(await repository.editAiProfile('dora', id, edit)).toBeNull();
  const { rows } = await repository.database.query(
    'SELECT model, base_url, api_key_cipher, api_key_mask FROM ai_provider_profiles WHERE id = $1',
    [id],
  );
  expect(rows).toEqual([{ model: 'm-2', base_url: null, api_key_cipher: null, api_key_mask: null }]);
});
