import { cpSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Database } from '../../server/db/engine/database.ts';
import { latestSchemaVersion } from '../../server/db/migrations/versions.ts';
import { openDatabase, preparedDatabase } from '../../server/db/open-database.ts';
import { buildDataRoot } from '../../test/builders/data-root.ts';
import { insertOldRecords, migrateTo } from '../../test/builders/old-records.ts';
import { databaseJob } from '../database-job.ts';

const database = '.data/whatsapp/pgdata';
const attachment = '.data/whatsapp/media/packed.jpg';
const tasks = '.data/config/crm-workflow.json';
const drafts = '.data/config/quotation-drafts.json';

const readJson = (root: string, name: string) => JSON.parse(readFileSync(join(root, name), 'utf8'));

async function edit(root: string, change: (handle: Database) => Promise<unknown>): Promise<void> {
  const handle = await openDatabase({ databaseClient: 'embedded', embeddedDbPath: join(root, database) });
  await change(handle);
  await handle.close();
}

test('an older backup is brought up to date and merged with its attachments, a newer one refused', async () => {
  const draft = (id: string, conversationId: string | null) => ({ id, conversationId });
  const draftsOf = (...drafts: object[]) => JSON.stringify({ version: 1, owners: { owner: drafts } });
  const target = buildDataRoot({
    [tasks]: '{"owner:rules":"ours"}',
    [drafts]: draftsOf(draft('ours', null)),
  });
  const source = buildDataRoot({
    [attachment]: 'packed',
    [tasks]: '{"owner:chat":"chat","owner:rules":"theirs","owner:other":"gone"}',
    [drafts]: draftsOf(draft('packed', 'chat'), draft('loose', null)),
  });
  cpSync(preparedDatabase, join(target, database), { recursive: true });
  await edit(source, async (handle) => {
    await handle.exec('DROP SCHEMA public CASCADE; CREATE SCHEMA public');
    await migrateTo(handle, 29);
    await insertOldRecords(handle);
  });
  const job = databaseJob({ executable: process.execPath, environment: {} });
  expect(await job('merge', target, source)).toEqual({
    importedConversations: 2,
    newAccounts: 2,
    omitted: { sales: 0, requirements: 0 },
  });
  expect(readFileSync(join(target, attachment), 'utf8')).toBe('packed');
  // What was noted of a conversation comes with it, and no setting does.
  expect(readJson(target, tasks)).toEqual({ 'owner:chat': 'chat', 'owner:rules': 'ours' });
  expect(readJson(target, drafts)).toEqual(
    JSON.parse(draftsOf(draft('packed', 'chat'), draft('ours', null))),
  );

  await edit(source, (handle) =>
    handle.exec(`INSERT INTO schema_migrations VALUES (${latestSchemaVersion + 1}, 'later', now())`),
  );
  await expect(job('merge', target, source)).rejects.toThrow('数据库版本高于当前软件，请先升级');
  rmSync(join(source, database, 'global/pg_control'));
  await expect(job('validate', source)).rejects.toThrow('数据库无法打开：磁盘可能已满，或文件已损坏');
});
