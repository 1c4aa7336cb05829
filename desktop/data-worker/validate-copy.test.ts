import { join } from 'node:path';
import { expect, test } from 'vitest';
import { insertIfAbsent } from '../../server/db/engine/conditional-writes.ts';
import type { Database } from '../../server/db/engine/database.ts';
import { latestSchemaVersion } from '../../server/db/migrations/versions.ts';
import { openDatabase } from '../../server/db/open-database.ts';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { buildContact } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import { insertOldRecords, migrateTo } from '../../test/builders/old-records.ts';
import {
  buildRequirementRecord,
  buildRequirementRevisions,
} from '../../test/builders/requirement-history.ts';
import { validate, validateRequirementHistory } from './validate-copy.ts';

test('a proposal must rest on the message that is stored, unless that was revoked or removed', async () => {
  const embeddedDbPath = join(newDataRoot(), 'database');
  const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  const contact = await buildContact(database);
  const conversation = await buildConversation(database, contact);
  const message = await buildMessage(database, conversation, { body: 'Steel valve' });
  const record = buildRequirementRecord({
    customer_id: contact.customerId ?? '',
    account_id: contact.accountId,
    conversation_id: conversation.id,
  });
  const created = { ...record, created_at: '2026-01-05T09:00:00.000Z' };
  await insertIfAbsent(database, 'customer_requirements', created, ['id']);
  for (const revision of buildRequirementRevisions(record, [{ value: 'Valve', message }])) {
    await insertIfAbsent(database, 'customer_requirement_revisions', { ...revision }, ['id']);
  }
  await validateRequirementHistory(database);
  await database.exec(`UPDATE messages SET body = 'Pump'`);
  await expect(validateRequirementHistory(database)).rejects.toThrow('来源消息与快照不一致');
  await database.exec(`UPDATE messages SET revoked_at = occurred_at, body = '你撤回了一条消息'`);
  await validateRequirementHistory(database);
  await database.exec('DELETE FROM messages');
  await validateRequirementHistory(database);
  await database.close();
});

test('an older database is brought up to date, a newer one refused', async () => {
  const root = newDataRoot();
  const embeddedDbPath = join(root, '.data/whatsapp/pgdata');
  async function edit(change: (database: Database) => Promise<unknown>): Promise<void> {
    const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
    await change(database);
    await database.close();
  }
  await edit(async (database) => {
    await database.exec('DROP SCHEMA public CASCADE; CREATE SCHEMA public');
    await migrateTo(database, 29);
    await insertOldRecords(database);
  });
  expect(await validate(root)).toEqual({ conversations: 2 });
  await edit(async (database) => {
    const { rows } = await database.query('SELECT MAX(version) AS version FROM schema_migrations');
    expect(rows).toEqual([{ version: latestSchemaVersion }]);
    await database.exec(`INSERT INTO schema_migrations VALUES (${latestSchemaVersion + 1}, 'later', now())`);
  });
  await expect(validate(root)).rejects.toThrow('数据库版本高于当前软件，请先升级');
});
