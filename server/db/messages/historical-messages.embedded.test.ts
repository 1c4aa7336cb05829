import { expect, test } from 'vitest';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const database = await testDatabase();

async function isOnDisk(): Promise<boolean> {
  const { rows } = await database.query<{ all: boolean }>(
    'SELECT pg_current_wal_flush_lsn() >= pg_current_wal_insert_lsn() AS all',
  );
  return rows[0]?.all === true;
}

test('earlier messages reach the disk together with the next write, a new one by itself', async () => {
  const chat = await buildConversation(database);
  await buildMessage(database, chat);
  expect(await isOnDisk()).toBe(true);
  for (let count = 0; count < 3; count++) await buildMessage(database, chat, { historical: true });
  expect(await isOnDisk()).toBe(false);
  await database.query('UPDATE conversations SET updated_at = created_at');
  expect(await isOnDisk()).toBe(true);
});
