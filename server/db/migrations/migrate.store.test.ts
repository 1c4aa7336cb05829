import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { describe, expect, inject, onTestFinished, test, vi } from 'vitest';
import { insertOldRecords, migrateTo } from '../../../test/builders/old-records.ts';
import { emptyDatabase, serverAddress } from '../../../test/engines/test-database.ts';
import { stableId } from '../crm/stable-id.ts';
import { insertAllIfAbsent, insertIfAbsent } from '../engine/conditional-writes.ts';
import { createDatabase, type Database, type DatabaseSettings } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { toBoolean } from '../records.ts';
import { migrate, refuseOutdated } from './migrate.ts';
import { versionsFor } from './versions.ts';

const everyVersion = versionsFor('embedded').map(({ version }) => version);

describe.skipIf(inject('engine') === 'mariadb')('the schema on the PostgreSQL engines', () => {
  test('an empty database receives every version, and a current one costs one read of the ledger', async () => {
    const database = await emptyDatabase();
    await migrate(database);
    expect(await appliedVersions(database)).toEqual(everyVersion);
    expect(await column(database, 'SELECT strategy FROM integration_preferences')).toEqual(['free_first']);
    expect(await column(database, 'SELECT target_language FROM translation_preferences')).toEqual(['zh-CN']);
    expect(await column(database, 'SELECT mode FROM media_retention_settings')).toEqual(['immediate']);
    expect(
      await column(database, 'SELECT id FROM knowledge_entries WHERE owner_user_id IS NULL'),
    ).toHaveLength(144);

    const reads = vi.spyOn(database, 'query');
    const writes = vi.spyOn(database, 'transaction');
    await migrate(database);
    expect(reads).toHaveBeenCalledTimes(1);
    expect(writes).not.toHaveBeenCalled();

    // Gaps are filled, and what newer software wrote is left alone.
    await database.exec(`
      DROP INDEX messages_live_idx;
      DELETE FROM schema_migrations WHERE version IN (11, 39, 44);
      INSERT INTO schema_migrations VALUES (1000, 'from_newer_software', CURRENT_TIMESTAMP)`);
    await migrate(database);
    expect(await appliedVersions(database)).toEqual([...everyVersion, 1000]);
    expect(await column(database, `SELECT to_regclass('messages_live_idx') IS NOT NULL`)).toEqual([true]);
  });

  test('a version that fails leaves nothing and is repeated by the next run', async () => {
    const database = await emptyDatabase();
    await migrateTo(database, 22);
    await database.exec('ALTER TABLE conversations ADD COLUMN stage_override TEXT');
    await expect(migrate(database)).rejects.toMatchObject({ code: '42701' });
    expect(await appliedVersions(database)).toEqual(everyVersion.slice(0, 22));
    await expect(database.query('SELECT next_action FROM conversations')).rejects.toThrow('next_action');

    await database.exec('ALTER TABLE conversations DROP COLUMN stage_override');
    await migrate(database);
    expect(await appliedVersions(database)).toEqual(everyVersion);
  });

  test('a process killed in the middle of a version leaves a database that the next run completes', async () => {
    const settings = await newDatabase();
    for (const version of [1, 31, 38]) {
      const run = runMigrationsKilledAt(version, settings);
      await expect(run).rejects.toMatchObject({ signal: 'SIGKILL' });
    }
    const database = await createDatabase(settings);
    onTestFinished(() => database.close());
    expect(await appliedVersions(database)).toEqual(everyVersion.slice(0, 37));
    await migrate(database);
    expect(await appliedVersions(database)).toEqual(everyVersion);
    expect(await column(database, 'SELECT id FROM knowledge_entries')).toHaveLength(144);
  });
});

test('a server that may not change the schema says which command does', async () => {
  const database = await emptyDatabase();
  const needed = (count: number) =>
    `lacks ${count} schema versions: run the command server/scripts/migrate.ts`;
  await expect(refuseOutdated(database)).rejects.toThrow(needed(everyVersion.length));
  await migrateTo(database, 43);
  await expect(refuseOutdated(database)).rejects.toThrow(needed(everyVersion.length - 43));
  await migrate(database);
  await refuseOutdated(database);
});

test('what users had before is carried over', async () => {
  const database = await emptyDatabase();
  await migrateTo(database, 29);
  await insertOldRecords(database);
  await migrate(database);

  const { rows: tasks } = await database.query('SELECT * FROM workbench_client_tasks');
  expect(tasks).toEqual([
    {
      id: 'chat',
      owner_user_id: 'owner',
      contact_id: 'anna',
      conversation_id: 'chat',
      text: '报'.repeat(300),
      done: 1,
      due_at: '2024-05-03T00:00:00.000Z',
      created_at: '2024-05-01T08:00:00.000Z',
      completed_at: null,
      updated_at: '2024-05-01T08:00:00.000Z',
    },
  ]);

  const { rows: messages } = await database.query(
    'SELECT id, imported, local_unread, sent_at FROM messages ORDER BY occurred_at, id',
  );
  const seen = { imported: false, local_unread: false, sent_at: null };
  const flags = messages.map(({ imported, local_unread, ...message }) => ({
    ...message,
    imported: toBoolean(imported),
    local_unread: toBoolean(local_unread),
  }));
  expect(flags).toEqual([
    { ...seen, id: 'in-1' },
    { ...seen, id: 'in-2', local_unread: true },
    { ...seen, id: 'in-3', local_unread: true },
    { ...seen, id: 'out-doubtful' },
    { ...seen, id: 'out-sent', sent_at: '2024-05-01T08:04:00.000Z' },
    { ...seen, id: 'in-old-export', imported: true },
  ]);

  const { rows: documents } = await database.query(
    `SELECT deleted_at, currency, total, issue_date, valid_until, row_json, offer_json FROM workbench_documents`,
  );
  const unknown = { marginPercent: null, floorMarginPercent: null };
  const lines = [
    { productId: 'valve', name: 'V-1', price: 1.2, marginPercent: 12.5, floorMarginPercent: 10 },
    { productId: null, name: 'Tools', price: 4.5, ...unknown },
  ];
  const row = { buyer: { name: 'Anna' }, lines: [{ incoterm: 'CIF' }, { incoterm: 'FOB' }] };
  expect(documents).toEqual([
    {
      deleted_at: '2024-05-02T08:00:00.000Z',
      currency: 'USD',
      total: 1204.5,
      issue_date: '2024-05-01',
      valid_until: '2024-05-16',
      row_json: JSON.stringify({ ...row, totalCartons: 3, totalCbm: 0.25 }),
      offer_json: JSON.stringify({ freightExcluded: true, lines }),
    },
  ]);

  expect(await column(database, 'SELECT id FROM conversation_followups ORDER BY id')).toEqual([
    'ignored',
    'open',
  ]);

  const { rows: products } = await database.query('SELECT id, quantity_pricing_json FROM workbench_products');
  expect(products).toEqual([{ id: 'valve', quantity_pricing_json: '{"kind":"sale"}' }]);
  expect(await column(database, 'SELECT settings_json FROM workbench_settings')).toEqual([
    '{"appearance":"light"}',
  ]);

  expect(await column(database, 'SELECT owner_user_id FROM crm_contacts')).toEqual(['owner', 'owner']);
  expect(await column(database, 'SELECT phone_e164 FROM customers')).toEqual(['+8613800138000']);
  expect(await column(database, 'SELECT id FROM contacts WHERE customer_id IS NOT NULL ORDER BY id')).toEqual(
    ['anna', 'anna-elsewhere'],
  );
  expect(await column(database, 'SELECT contact_id FROM customer_identity_pending')).toEqual(['nameless']);
  expect(await column(database, 'SELECT report_key FROM customer_merge_reports')).toHaveLength(1);
  const { rows: events } = await database.query(
    'SELECT id, kind, occurred_at, source_key FROM followup_events ORDER BY source_key',
  );
  // Reported again, a fact is known by its id.
  for (const event of events) expect(event.id).toBe(stableId(`${event.source_key}`));
  expect(events.map(({ id, ...event }) => event)).toEqual([
    { kind: 'message_in', occurred_at: '2024-05-01T08:01:00.000Z', source_key: 'inbound:in-1' },
    { kind: 'message_in', occurred_at: '2024-05-01T08:02:00.000Z', source_key: 'inbound:in-2' },
    { kind: 'message_in', occurred_at: '2024-05-01T08:02:00.000Z', source_key: 'inbound:in-3' },
    { kind: 'message_out', occurred_at: '2024-05-01T08:04:00.000Z', source_key: 'outbound:out-sent' },
    { kind: 'quote_sent', occurred_at: '2024-05-01T08:04:00.000Z', source_key: 'quote:quote:out-sent' },
  ]);
});

test('a large installation starts in time: contacts and unread marks are carried over in sets', async () => {
  const database = await emptyDatabase();
  await migrateTo(database, 37);
  const ids = Array.from({ length: 300 }, (_, index) => String(10_000_000 + index));
  const now = databaseTimestamp(new Date());
  const account = { name: 'a', provider: 'whatsapp_web', status: 'connected', lead_types_json: '[]' };
  await insertIfAbsent(database, 'channel_accounts', {
    id: 'a',
    ...account,
    created_at: now,
    updated_at: now,
  });
  const fill = (table: string, rest: (id: string) => Record<string, SqlValue>) =>
    insertAllIfAbsent(
      database,
      table,
      ids.map((id) => ({ id, account_id: 'a', created_at: now, ...rest(id) })),
    );
  const contact = { display_name: 'b', source: 'x', updated_at: now };
  await fill('contacts', (id) => ({ ...contact, provider_contact_id: id, phone: `+${id}` }));
  const chat = { unread_count: 1, updated_at: now };
  await fill('conversations', (id) => ({ ...chat, contact_id: id, provider_conversation_id: id }));
  const message = {
    direction: 'inbound',
    status: 'delivered',
    message_type: 'text',
    body: 'c',
    occurred_at: now,
  };
  await fill('messages', (id) => ({ ...message, conversation_id: id }));

  let statements = 0;
  const transaction = database.transaction.bind(database);
  vi.spyOn(database, 'transaction').mockImplementation((body) =>
    transaction(async (handle) => {
      const queries = vi.spyOn(handle, 'query');
      const result = await body(handle);
      statements += queries.mock.calls.length;
      return result;
    }),
  );
  await migrate(database);
  expect(statements).toBeLessThan(ids.length);
  expect(await column(database, 'SELECT id FROM contacts WHERE customer_id IS NOT NULL')).toHaveLength(300);
  expect(await column(database, 'SELECT id FROM messages WHERE local_unread = true')).toHaveLength(300);
});

async function appliedVersions(database: Database): Promise<unknown[]> {
  return column(database, 'SELECT version FROM schema_migrations ORDER BY version');
}

async function column(database: Database, text: string): Promise<unknown[]> {
  const { rows } = await database.query(text);
  return rows.flatMap((row) => Object.values(row));
}

/** A database that outlives the process that opened it. */
async function newDatabase(): Promise<DatabaseSettings> {
  if (inject('engine') === 'postgres') {
    return { databaseClient: 'postgres', databaseUrl: await serverAddress('postgres'), embeddedDbPath: '' };
  }
  const folder = await mkdtemp(join(tmpdir(), 'migrate-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  return { databaseClient: 'embedded', embeddedDbPath: join(folder, 'database') };
}

/** Migrates in a process of its own, which dies when all work of the version is done but not yet committed. */
async function runMigrationsKilledAt(version: number, settings: DatabaseSettings): Promise<void> {
  const program = `
    const { createDatabase } = await import(${JSON.stringify(new URL('../engine/database.ts', import.meta.url).href)});
    const { migrate } = await import(${JSON.stringify(new URL('./migrate.ts', import.meta.url).href)});
    const database = await createDatabase(${JSON.stringify(settings)});
    const transaction = database.transaction.bind(database);
    database.transaction = (body) => transaction(async (handle) => {
      await body(handle);
      const { rows } = await handle.query('SELECT max(version) AS version FROM schema_migrations');
      if (rows[0].version === ${version}) process.kill(process.pid, 'SIGKILL');
    });
    await migrate(database);`;
  await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', program]);
}
