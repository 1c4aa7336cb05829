import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { describe, expect, onTestFinished, test } from 'vitest';
import { insertOldRecords, migrateTo } from '../../../test/builders/old-records.ts';
import { serverAddress } from '../../../test/engines/test-database.ts';
import { createDatabase, type Database } from '../engine/database.ts';
import { migrate } from '../migrations/migrate.ts';
import { communicationTables } from '../schema/table-catalogue.ts';
import { migratePostgresToMysql } from './copy.ts';

describe('moving an installation to MySQL', () => {
  test('the copy is proven, made once, and verified against what it was made from', async () => {
    const { source, sourceUrl, targetUrl } = await installation();
    const lines: string[] = [];
    // Pages of two rows cut every table, also those with a key of several columns.
    const run = (apply: boolean, resumeCompleted = false) =>
      migratePostgresToMysql({
        sourceUrl,
        targetUrl,
        apply,
        resumeCompleted,
        batchSize: 2,
        onProgress: (line) => lines.push(line),
      });
    await expect(run(false)).rejects.toThrow('Verification failed for customers');

    const summaries = await run(true);
    const copied = new Map(summaries.map(({ table, rows }) => [table, rows]));
    expect([...copied.keys()]).toEqual(communicationTables.map(({ name }) => name));
    expect([copied.get('messages'), copied.get('reception_jobs')]).toEqual([6, 1]);
    const target = await open('mysql', targetUrl);
    expect(await rowsOf(target, 'SELECT * FROM auto_chat_settings')).toMatchObject([
      { owner_user_id: 'owner', confidence_threshold: '0.850', last_run_at: '2024-05-01T08:00:00.123Z' },
    ]);
    expect(await rowsOf(target, 'SELECT trigger_type, run_date FROM followup_sync_runs')).toEqual([
      { trigger_type: 'manual', run_date: '2024-05-01' },
    ]);
    expect(await rowsOf(target, 'SELECT id FROM automation_settings')).toEqual([]);

    await expect(run(true)).rejects.toThrow('PostgreSQL to MySQL migration is already complete');
    expect(await run(false)).toEqual(summaries);
    expect(await run(true, true)).toEqual(summaries);
    expect(lines).toContain('completed cutover re-verified; no data was rewritten');

    await source.exec("UPDATE contacts SET alias = 'Changed' WHERE id = 'anna'");
    await expect(run(false)).rejects.toThrow('Verification failed for contacts');
    await target.exec("UPDATE contacts SET alias = 'Changed' WHERE id = 'anna'");
    await expect(run(false)).rejects.toThrow('does not match the fingerprint recorded at cutover');
  });

  test('a copy that fails leaves no row, and the command can simply be run again', async () => {
    const { source, sourceUrl, targetUrl } = await installation();
    // Together these messages exceed the largest packet of the server.
    await source.exec(`
      INSERT INTO messages (id, account_id, conversation_id, direction, message_type, body, status, occurred_at, created_at)
      SELECT 'large-' || number, 'account', 'nowhere', 'inbound', 'text', repeat('报', 14000), 'delivered', now(), now()
      FROM generate_series(1, 500) number`);
    const run = (...args: string[]) =>
      runCommand(args, { SOURCE_DATABASE_URL: sourceUrl, DATABASE_URL: targetUrl });
    await expect(run('--apply')).rejects.toMatchObject({
      code: 1,
      stderr: 'Orphaned relation detected: messages.conversation_id\n',
    });
    const target = await open('mysql', targetUrl);
    expect(await rowsOf(target, 'SELECT id FROM channel_accounts')).toEqual([]);

    await source.exec("UPDATE messages SET conversation_id = 'chat' WHERE conversation_id = 'nowhere'");
    const lines = (await run('--apply')).stdout.trimEnd().split('\n');
    expect(lines).toEqual(expect.arrayContaining(['migrated messages: 506', 'verified messages: 506']));
    expect(lines.at(-1)).toBe('Migration and verification completed successfully');
    expect((await run()).stdout).toMatch(/\nVerification completed successfully\n$/);
  });

  test('a source that is not at the newest version is refused before anything is written', async () => {
    const [sourceUrl, targetUrl] = [await serverAddress('postgres'), await serverAddress('mariadb')];
    const source = await open('postgres', sourceUrl);
    await migrate(source);
    await source.exec('DELETE FROM schema_migrations WHERE version = 11');
    const copy = migratePostgresToMysql({ sourceUrl, targetUrl, apply: true, resumeCompleted: false });
    await expect(copy).rejects.toThrow('The PostgreSQL source must be at schema version');
    expect(await rowsOf(await open('mysql', targetUrl), 'SHOW TABLES')).toEqual([]);
  });

  test.each([
    { args: ['--resume-completed'] },
    { args: ['--apply', '--verify-only'] },
    { args: ['--force'] },
    { args: [], DATABASE_URL: ' ', message: 'SOURCE_DATABASE_URL and DATABASE_URL are required' },
    { args: [], DATABASE_URL: 'postgres://server/db', message: 'DATABASE_URL must be a MySQL URL' },
  ])(
    'the command refuses $args $DATABASE_URL',
    async ({ args, DATABASE_URL = 'mysql://server/db', message }) => {
      const usage = 'Usage: migrate-postgres-to-mysql [--apply [--resume-completed]|--verify-only]';
      const run = runCommand(args, { SOURCE_DATABASE_URL: 'postgres://server/db', DATABASE_URL });
      await expect(run).rejects.toMatchObject({ code: 1, stdout: '', stderr: `${message ?? usage}\n` });
    },
  );
});

const rowsOf = async (database: Database, text: string) => (await database.query(text)).rows;

async function open(databaseClient: 'mysql' | 'postgres', databaseUrl: string): Promise<Database> {
  const database = await createDatabase({ databaseClient, databaseUrl, embeddedDbPath: '' });
  onTestFinished(() => database.close());
  return database;
}

/** A source with records of every kind of value, and an empty target. */
async function installation() {
  const [sourceUrl, targetUrl] = [await serverAddress('postgres'), await serverAddress('mariadb')];
  const source = await open('postgres', sourceUrl);
  await migrateTo(source, 29);
  await insertOldRecords(source);
  await migrate(source);
  await source.exec(`
    UPDATE contacts SET display_name = left(display_name, 255);
    INSERT INTO auto_chat_settings (id, owner_user_id, confidence_threshold, last_run_at, updated_at)
      VALUES ('settings', 'owner', 0.85, '2024-05-01 16:00:00.123456+08', now());
    INSERT INTO followup_sync_runs (id, owner_user_id, run_date, trigger, started_at, updated_at)
      VALUES ('run', 'owner', '2024-05-01', 'manual', now(), now());
    INSERT INTO provider_session_keys (account_id, key_type, key_id, cipher_text, updated_at)
      SELECT 'account', type, id, 'sealed', now()
      FROM unnest(ARRAY['creds', 'Session', 'é']) type, unnest(ARRAY['1', '10', '2', 'a', 'B']) id;
    INSERT INTO lane_rates VALUES
      ('lane', 'owner', '上海', 'Hamburg', '40HQ', 1234.1, 'USD', 'container', '2024-05-01', '2024-06-01', 'owner', '');
    INSERT INTO reception_jobs (id, owner_id, account_id, conversation_id, status, updated_at, data_json)
      VALUES ('job', 'owner', 'account', 'chat', 'sent', '2024-05-01T08:00:00.000Z', '{"reply":"报价"}');
    INSERT INTO exchange_rates (owner_user_id, base, quote, rate) VALUES ('owner', 'USD', 'CNY', 7.1234);
    UPDATE messages SET media_size_bytes = 9007199254740993 WHERE id = 'in-1'`);
  return { source, sourceUrl, targetUrl };
}

function runCommand(args: string[], addresses: NodeJS.ProcessEnv) {
  const command = new URL('../../scripts/migrate-postgres-to-mysql.ts', import.meta.url).pathname;
  return promisify(execFile)(process.execPath, [command, ...args], { env: { ...process.env, ...addresses } });
}
