/*
 * Exercises the settings document through the repository and through `changeSettingsDocument`
 * itself: concurrent first writes, the merging of sections, the size limit and the owner check.
 * The tests share one database and stay apart by using different owner names. `change` wraps each
 * write in `retryTransaction`, as the writer requires.
 */
import { expect, test } from 'vitest';
import { defaultWorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { Repository } from '../repository.ts';
import { changeSettingsDocument, readSettingsDocument, type SettingsDocument } from './settings-document.ts';

const database = await testDatabase();
const repository = new Repository(database);

const change = (owner: string, sections: SettingsDocument) =>
  retryTransaction(database, (transaction) => changeSettingsDocument(transaction, owner, sections));

test('two first writers both keep their section, beside the defaults', async () => {
  // None of these owners has a row yet, so each round repeats the race between two inserts.
  for (const owner of ['anna', 'ben', 'cai']) {
    await Promise.all([
      repository.savePrivateAiEndpointsAllowed(owner, true),
      repository.saveDefaultAiProvider(owner, 'model-1'),
    ]);
    const { identity, privacy, pricing, business, appearance } = defaultWorkbenchSettings;
    expect(await readSettingsDocument(database, owner)).toEqual({
      model: { baseUrl: '', model: '', temperature: 0.3 },
      identity,
      privacy,
      pricing,
      business,
      appearance,
      allowPrivateAiEndpoints: true,
      aiProviderId: 'model-1',
    });
  }
});

test('a change keeps what it does not know, and is refused when the document grows too long', async () => {
  await change('dora', { appearance: 'light' });
  const later = { appearance: 'light', addedByALaterVersion: [1] };
  // Written past `changeSettingsDocument`, to put a key into the row that the current type does
  // not have.
  await database.query('UPDATE workbench_settings SET settings_json = $1 WHERE owner_user_id = $2', [
    JSON.stringify(later),
    'dora',
  ]);
  await change('dora', { appearance: 'system' });
  // The character takes three bytes in UTF-8: 15,000 of them make 45,000 bytes and are accepted,
  // 20,000 make 60,000 and are refused.
  const privacyOf = (length: number) => ({
    privacy: { ...defaultWorkbenchSettings.privacy, prohibited: ['价'.repeat(length)] },
  });
  await change('dora', privacyOf(15_000));
  await expect(change('dora', privacyOf(20_000))).rejects.toMatchObject({
    code: 'SETTINGS_TOO_LARGE',
    httpStatus: 422,
  });
  // The refused change threw before its UPDATE, so the text of 15,000 characters is still stored.
  const kept = { ...later, appearance: 'system', ...privacyOf(15_000) };
  expect(await readSettingsDocument(database, 'dora')).toEqual(kept);
});

test('model services in private networks need an explicit permission', async () => {
  // Without a row the flag is undefined, which the strict comparison with true turns into false.
  expect(await repository.getPrivateAiEndpointsAllowed('eve')).toBe(false);
  await repository.savePrivateAiEndpointsAllowed('eve', true);
  expect(await repository.getPrivateAiEndpointsAllowed('eve')).toBe(true);
  await expect(repository.getPrivateAiEndpointsAllowed('')).rejects.toThrow('Owner identity required');
  await expect(repository.savePrivateAiEndpointsAllowed('', true)).rejects.toThrow('Owner identity required');
});
