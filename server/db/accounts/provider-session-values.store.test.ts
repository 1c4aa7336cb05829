import { afterEach, expect, test, vi } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
afterEach(() => void vi.useRealTimers());

test('session values are replaced by key, listed in the order written, and deleted singly or all', async () => {
  const { id } = await buildAccount(database);
  const other = await buildAccount(database);
  await repository.setSessionValue(other.id, 'creds', 'main', 'theirs');
  await repository.setSessionValue(id, 'creds', 'main', 'old');
  await repository.setSessionValue(id, 'creds', 'main', 'new');
  const written = [
    ['c', '2026-03-01'],
    ['b', '2026-03-02'],
    ['a', '2026-03-02'],
  ] as const;
  for (const [keyId, day] of written) {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(day) });
    await repository.setSessionValue(id, 'inbound-replay', keyId, `sealed ${keyId}`);
  }
  const waiting = await repository.listSessionValues(id, 'inbound-replay');
  expect(waiting.map(({ keyId }) => keyId)).toEqual(['c', 'a', 'b']);
  expect(waiting[0]).toEqual({ keyId: 'c', cipherText: 'sealed c' });

  await repository.deleteSessionValue(id, 'inbound-replay', 'a');
  expect(await repository.listSessionValues(id, 'inbound-replay')).toHaveLength(2);
  expect(await repository.getSessionValue(id, 'creds', 'main')).toBe('new');
  await repository.deleteSessionValue(id);
  expect(await repository.getSessionValue(id, 'creds', 'main')).toBeNull();
  expect(await repository.listSessionValues(id, 'inbound-replay')).toEqual([]);
  expect(await repository.getSessionValue(other.id, 'creds', 'main')).toBe('theirs');
});

test('of values that are kept for a while, the newest stay, as long as they are not old', async () => {
  const { id } = await buildAccount(database);
  for (const day of ['2026-03-01', '2026-03-02', '2026-03-03', '2026-03-04']) {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(day) });
    await repository.setSessionValue(id, 'sent-message', day, 'sealed');
  }
  await repository.setSessionValue(id, 'creds', 'main', 'sealed');
  const left = async (most: number, since: string) => {
    await repository.trimSessionValues(id, 'sent-message', { most, since });
    return (await repository.listSessionValues(id, 'sent-message')).map(({ keyId }) => keyId);
  };
  expect(await left(3, '2026-01-01T00:00:00.000Z')).toEqual(['2026-03-02', '2026-03-03', '2026-03-04']);
  expect(await left(3, '2026-03-03T00:00:00.000Z')).toEqual(['2026-03-03', '2026-03-04']);
  expect(await repository.getSessionValue(id, 'creds', 'main')).toBe('sealed');
});
