/*
 * Checks against a test database which profiles `retireTranslationProvider` deletes and what
 * becomes of the rows that refer to them. Both tests share that database and run one after the
 * other, so the profiles that the first one leaves are still there in the second, where none of
 * them matches. `insertProfile` writes rows directly and gives them the retired model by default,
 * so a test names just what differs.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import { dbTime, now, SHARED_PREFERENCES } from '../records.ts';
import { Repository } from '../repository.ts';
import { retireTranslationProvider } from './retired-translation-provider.ts';

const database = await testDatabase();
const repository = new Repository(database);
/**
 * Has to equal the constant of the module under test; with another value its query would select
 * none of these profiles.
 */
const retiredModel = Buffer.from('667265652d6d74', 'hex').toString();

test('the retired engine is known by its model and its exact address', async () => {
  const retired = ['http://127.0.0.1:3311', 'http://127.0.0.1:3311/v1', 'http://127.0.0.1:3311/v1/?a=b'];
  // Each of these fails for a reason of its own: another host name, another port, no port, a
  // longer path, and two values that do not parse as a URL.
  const others = [
    'http://localhost:3311/v1',
    'http://127.0.0.1:3312/v1',
    'http://127.0.0.1/v1',
    'http://127.0.0.1:3311/v1/chat/completions',
    'not an address',
    null,
  ];
  for (const address of [...retired, ...others]) await insertProfile(address);
  // The address is right but the model is not, so the query never selects this row.
  const otherModel = await insertProfile('http://127.0.0.1:3311/v1', { model: 'gpt-5' });

  expect(await retireTranslationProvider(database)).toBe(3);
  const { rows } = await database.query('SELECT id, base_url FROM ai_provider_profiles');
  // The query has no ORDER BY, so both sides are sorted. Seven rows remain: the six others and the
  // profile with the other model.
  expect(rows.map((row) => row.base_url).sort()).toEqual([...others, 'http://127.0.0.1:3311/v1'].sort());
  expect(rows.map((row) => row.id)).toContain(otherModel);
});

test('what the retired engine translated and explained stays, in an archive of its owner', async () => {
  const message = await buildMessage(database, await buildConversation(database));
  const profileId = await insertProfile('http://127.0.0.1:3311/v1', { owner_user_id: 'wang' });
  await insertProfile('http://127.0.0.1:3311/v1', { owner_user_id: 'without history' });
  await repository.updateTranslationPreference({ providerId: profileId }, SHARED_PREFERENCES);
  const translation = await repository.createPendingTranslation({
    messageId: message.id,
    sourceLanguage: 'en',
    targetLanguage: 'zh-CN',
    profileId,
    model: retiredModel,
    trigger: 'manual',
  });
  const text = { question: '', subtext: '', caution: '' };
  await insertIfAbsent(database, 'ai_message_explanations', {
    ...text,
    id: randomUUID(),
    owner_user_id: 'wang',
    message_id: message.id,
    provider_id: profileId,
    model: retiredModel,
    created_at: now(),
  });

  // Both profiles go, though only one has history. The second call gives 0 because the archive
  // carries another model.
  expect(await retireTranslationProvider(database)).toBe(2);
  expect(await retireTranslationProvider(database)).toBe(0);
  const { rows: archives } = await database.query(
    `SELECT id, owner_user_id, name, kind, enabled FROM ai_provider_profiles WHERE model = 'translation-archive'`,
  );
  // A single archive shows that the profile without history got none.
  expect(archives).toEqual([
    { id: expect.any(String), owner_user_id: 'wang', name: '历史译文存档', kind: 'mock', enabled: 0 },
  ]);
  const archiveId = archives[0]?.id;
  expect(await repository.getTranslation(translation.id)).toMatchObject({ profileId: archiveId });
  const { rows: explanations } = await database.query('SELECT provider_id FROM ai_message_explanations');
  expect(explanations).toEqual([{ provider_id: archiveId }]);
  expect(await repository.getTranslationPreference(SHARED_PREFERENCES)).toMatchObject({ providerId: null });
});

async function insertProfile(
  address: string | null,
  given: { model?: string; owner_user_id?: string } = {},
): Promise<string> {
  const id = randomUUID();
  const profile = { id, name: 'Local engine', kind: 'openai', model: retiredModel, base_url: address };
  const times = { created_at: dbTime(now()), updated_at: dbTime(now()) };
  // `given` is spread last so that it overrides the default model.
  await insertIfAbsent(database, 'ai_provider_profiles', { ...profile, ...times, ...given });
  return id;
}
