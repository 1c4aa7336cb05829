import { expect, test } from 'vitest';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { SHARED_PREFERENCES } from '../records.ts';
import { Repository } from '../repository.ts';
import { seed } from './default-preferences.ts';

const database = await testDatabase();

test('a start restores a missing preference and leaves the others as they are', async () => {
  const repository = new Repository(database);
  await repository.updateIntegrationPreference(
    { strategy: 'hybrid', defaultProvider: 'meta' },
    SHARED_PREFERENCES,
  );
  await repository.updateTranslationPreference(
    { autoTranslate: true, targetLanguage: 'en' },
    SHARED_PREFERENCES,
  );
  await database.query('DELETE FROM translation_preferences');

  await seed(database);
  await seed(database);
  expect(await repository.getIntegrationPreference(SHARED_PREFERENCES)).toMatchObject({ strategy: 'hybrid' });
  expect(await repository.getTranslationPreference(SHARED_PREFERENCES)).toEqual({
    autoTranslate: false,
    targetLanguage: 'zh-CN',
    providerId: null,
    crmAutoCreate: false,
    showTranslationSource: false,
  });
  const { rows } = await database.query('SELECT mode FROM media_retention_settings');
  expect(rows).toEqual([{ mode: 'immediate' }]);
});
