import { expect, test } from 'vitest';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { SHARED_PREFERENCES } from '../records.ts';
import { Repository } from '../repository.ts';

const repository = new Repository(await testDatabase());

test('each owner starts with the free channel, whatever the shared preference says', async () => {
  await repository.updateIntegrationPreference(
    { strategy: 'hybrid', defaultProvider: 'meta' },
    SHARED_PREFERENCES,
  );
  const firstReads = await Promise.all([1, 2, 3].map(() => repository.getIntegrationPreference('anna')));
  expect(new Set(firstReads.map(({ updatedAt }) => updatedAt)).size).toBe(1);
  expect(firstReads[0]).toMatchObject({ strategy: 'free_first', defaultProvider: 'whatsapp_web' });
  expect(await repository.getIntegrationPreference(SHARED_PREFERENCES)).toMatchObject({ strategy: 'hybrid' });
});

test('a server with official channels only corrects what points to the unofficial one', async () => {
  const saved = [
    ['free_first', 'meta', 'official_first'],
    ['hybrid', 'whatsapp_web', 'official_first'],
    ['hybrid', 'meta', 'hybrid'],
  ] as const;
  for (const [strategy, defaultProvider] of saved) {
    await repository.updateIntegrationPreference({ strategy, defaultProvider }, strategy + defaultProvider);
  }
  await repository.enforceOfficialIntegrationPreference();
  for (const [strategy, defaultProvider, enforced] of saved) {
    expect(await repository.getIntegrationPreference(strategy + defaultProvider)).toMatchObject({
      strategy: enforced,
      defaultProvider: 'meta',
    });
  }
});
