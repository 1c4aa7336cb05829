import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { insertIfAbsent } from '../../server/db/engine/conditional-writes.ts';
import { createDatabase, type Database } from '../../server/db/engine/database.ts';
import { latestSchemaVersion } from '../../server/db/migrations/migrate.ts';
import { preparedDatabase } from '../../server/db/open-database.ts';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { buildContact } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import { insertOldRecords, migrateTo } from '../../test/builders/old-records.ts';
import {
  buildRequirementRecord,
  buildRequirementRevisions,
} from '../../test/builders/requirement-history.ts';
import { validate } from './validate-copy.ts';

/** A data root with a copy of the prepared database, and a way to change what is in it. */
function copyPreparedRoot() {
  const root = newDataRoot();
  const folder = join(root, '.data/whatsapp/pgdata');
  cpSync(preparedDatabase, folder, { recursive: true });
  async function edit(change: (database: Database) => Promise<unknown>): Promise<void> {
    const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: folder });
    await change(database);
    await database.close();
  }
  return { root, edit };
}

test('a proposal must rest on the message that is stored, unless that was revoked or removed', async () => {
  const { root, edit } = copyPreparedRoot();
  let messageId = '';
  await edit(async (database) => {
    const contact = await buildContact(database);
    const conversation = await buildConversation(database, contact);
    const message = await buildMessage(database, conversation, { body: 'Steel valve' });
    messageId = message.id;
    const { rows } = await database.query<{ id: string }>('SELECT customer_id AS id FROM contacts');
    const record = buildRequirementRecord({
      customer_id: rows[0]?.id ?? '',
      account_id: contact.accountId,
      conversation_id: conversation.id,
    });
    const created = { ...record, created_at: '2026-01-05T09:00:00.000Z' };
    await insertIfAbsent(database, 'customer_requirements', created, ['id']);
    for (const revision of buildRequirementRevisions(record, [{ value: 'Valve', message }])) {
      await insertIfAbsent(database, 'customer_requirement_revisions', { ...revision }, ['id']);
    }
  });
  expect(await validate(root)).toEqual({ conversations: 1 });
  for (const [change, result] of [
    [`body = 'Pump'`, '来源消息与快照不一致'],
    [`revoked_at = occurred_at, body = '你撤回了一条消息'`, undefined],
  ] as const) {
    await edit((database) => database.exec(`UPDATE messages SET ${change} WHERE id = '${messageId}'`));
    if (result) await expect(validate(root)).rejects.toThrow(result);
    else expect(await validate(root)).toEqual({ conversations: 1 });
  }
});

test('an older database is brought up to date, a newer one refused', async () => {
  const { root, edit } = copyPreparedRoot();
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
