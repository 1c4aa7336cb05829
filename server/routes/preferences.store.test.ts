import { expect, test } from 'vitest';
import { defaultWorkbenchSettings } from '../../shared/settings/workbench-settings.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { testDatabase } from '../../test/engines/test-database.ts';

const database = await testDatabase();

test('translates by itself only with a model that can do it', async () => {
  const { routes, repository, events } = await serverRoutes(database);
  const { ask } = await serveRoutes(routes, 'anna');
  const save = async (patch: object) => {
    const { status, body } = await ask('PUT', '/translation/preferences', patch);
    return status === 200 ? body : body.code;
  };
  expect(await save({ autoTranslate: true })).toBe('AI_PROVIDER_REQUIRED');
  expect(await save({ crmAutoCreate: true, unknown: 1 })).toMatchObject({ crmAutoCreate: true });

  const model = { name: 'Model', kind: 'openai', model: 'm', baseUrl: 'https://model.example/v1' } as const;
  const foreign = await repository.createAiProfile({ ...model, ownerUserId: 'ben' });
  expect(await save({ providerId: foreign.id })).toBe('AI_PROVIDER_NOT_FOUND');
  const own = await repository.createAiProfile({ ...model, ownerUserId: 'anna' });
  expect(await save({ autoTranslate: true, providerId: own.id })).toMatchObject({ providerId: own.id });
  expect(await save({ providerId: null })).toMatchObject({ autoTranslate: true, providerId: null });
  await repository.deleteAiProfile('anna', own.id);
  expect(await save({ targetLanguage: 'en' })).toBe('AI_PROVIDER_REQUIRED');
  expect(events.map(([type]) => type)).toEqual(Array(3).fill('translation.preference.changed'));
});

test('shows the settings without what only the server may know', async () => {
  const { routes, repository } = await serverRoutes(database);
  const { ask } = await serveRoutes(routes, 'cai');
  expect(await ask('GET', '/workbench/settings')).toEqual({ status: 200, body: defaultWorkbenchSettings });
  await repository.savePrivateAiEndpointsAllowed('cai', true);
  await repository.saveDefaultAiProvider('cai', 'model-1');
  const saved = await ask('PATCH', '/workbench/settings/appearance', { theme: 'dark-navigation' });
  expect(saved.body).toEqual({
    ...defaultWorkbenchSettings,
    appearance: 'dark-navigation',
    aiProviderId: 'model-1',
    updatedAt: expect.any(String),
  });
  expect(await ask('PATCH', '/workbench/settings/appearance', { theme: 'dark' })).toMatchObject({
    status: 400,
  });

  // As earlier versions left them.
  const old = JSON.stringify({
    identity: { company: 'Ours' },
    appearance: 'dark',
    quantityPricing: { p: {} },
  });
  await database.query('UPDATE workbench_settings SET settings_json = $1 WHERE owner_user_id = $2', [
    old,
    'cai',
  ]);
  expect((await ask('GET', '/workbench/settings')).body).toEqual({
    ...defaultWorkbenchSettings,
    identity: { ...defaultWorkbenchSettings.identity, company: 'Ours' },
    updatedAt: saved.body.updatedAt,
  });
});
