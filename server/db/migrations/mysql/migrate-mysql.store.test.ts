import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout } from 'node:timers/promises';
import { describe, expect, inject, onTestFinished, test } from 'vitest';
import { insertOldRecords, migrateTo } from '../../../../test/builders/old-records.ts';
import { emptyDatabase, serverAddress } from '../../../../test/engines/test-database.ts';
import { createDatabase, type Database } from '../../engine/database.ts';
import { migrate } from '../migrate.ts';

describe.runIf(inject('engine') === 'mariadb')('the schema on MySQL', () => {
  test('it has the versions, tables, columns and defaults of the PostgreSQL schema', async () => {
    const [mysql, postgres] = [
      await emptyDatabase(),
      await open('postgres', await serverAddress('postgres')),
    ];
    await migrate(mysql);
    await migrate(postgres);
    const versions = 'SELECT version, name FROM';
    expect(await rowsOf(mysql, `${versions} communication_schema_migrations ORDER BY version`)).toEqual(
      await rowsOf(postgres, `${versions} schema_migrations ORDER BY version`),
    );

    const expected = await columnsOf(postgres);
    // MySQL gives long texts no default; their writers always name them.
    for (const { name } of await rowsOf(mysql, `${listedColumns} AND data_type LIKE '%text'`)) {
      Object.assign(expected.get(`${name}`) ?? {}, { preset: null });
    }
    expect(await columnsOf(mysql)).toEqual(expected);
  });

  test('a database that others use is shared, but tables of ours that are not ours are refused', async () => {
    const shared = await emptyDatabase();
    await shared.exec('CREATE TABLE orders (id INT PRIMARY KEY, note VARCHAR(20)) DEFAULT CHARSET=latin1');
    await shared.exec("INSERT INTO orders VALUES (1, 'paid')");
    const orders = await rowsOf(shared, 'SHOW CREATE TABLE orders');
    await shared.exec('CREATE TABLE contacts (id INT PRIMARY KEY)');
    await shared.exec('CREATE TABLE customers (id INT PRIMARY KEY)');
    await expect(migrate(shared)).rejects.toThrow(
      'Refusing to adopt unowned tables in shared MySQL database: customers, contacts',
    );
    expect(await rowsOf(shared, 'SHOW TABLES')).toHaveLength(3);

    await shared.exec('DROP TABLE contacts, customers');
    await migrateTo(shared, 37);
    await shared.exec('CREATE TABLE customers (id INT PRIMARY KEY, phone_e164 INT)');
    await expect(migrate(shared)).rejects.toThrow('customers 表已被其他数据使用，无法接管');
    expect(await rowsOf(shared, 'SELECT * FROM customers')).toEqual([]);

    await shared.exec('DROP TABLE customers');
    await migrate(shared);
    expect(await rowsOf(shared, 'SHOW CREATE TABLE orders')).toEqual(orders);
    expect(await rowsOf(shared, 'SELECT * FROM orders')).toEqual([{ id: 1, note: 'paid' }]);
  });

  test('one run completes what a killed one left, at whatever moment it died', async () => {
    const undisturbed = await databaseWithRecords();
    await migrate(undisturbed.database);
    const expected = await everything(undisturbed.database);

    await Promise.all(
      [0, 0.3, 0.6, 1].map(async (share) => {
        const { address, database } = await databaseWithRecords();
        const moment = Math.round((share + Math.random() / 4) * 500);
        await migrateAndDie(address, moment);
        await migrate(database);
        expect(await everything(database), `killed after ${moment} ms`).toEqual(expected);
      }),
    );

    // The latest moment of all: every change of every version is made, and none is recorded.
    await undisturbed.database.exec('DELETE FROM communication_schema_migrations');
    await migrate(undisturbed.database);
    expect(await everything(undisturbed.database)).toEqual(expected);
  });
});

async function open(databaseClient: 'mysql' | 'postgres', databaseUrl: string): Promise<Database> {
  const database = await createDatabase({ databaseClient, databaseUrl, embeddedDbPath: '' });
  onTestFinished(() => database.close());
  return database;
}

async function databaseWithRecords() {
  const address = await serverAddress('mariadb');
  const database = await open('mysql', address);
  await migrateTo(database, 29);
  await insertOldRecords(database);
  return { address, database };
}

async function rowsOf(database: Database, text: string) {
  return (await database.query(text)).rows;
}

/** Migrates in a process of its own, which is killed this many milliseconds after it has begun. */
async function migrateAndDie(address: string, moment: number): Promise<void> {
  const module = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);
  const program = `
    const { createDatabase } = await import(${module('../../engine/database.ts')});
    const { migrate } = await import(${module('../migrate.ts')});
    const database = await createDatabase({ databaseClient: 'mysql', databaseUrl: ${JSON.stringify(address)} });
    console.log('begun');
    await migrate(database);
    await database.close();`;
  const child = spawn(process.execPath, ['--input-type=module', '--eval', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const exit = once(child, 'exit');
  await once(child.stdout, 'data');
  await setTimeout(moment);
  child.kill('SIGKILL');
  await exit;
}

/** The schema, and every row that the versions write or change, without the times at which they did. */
async function everything(database: Database) {
  const schema = 'table_schema = database() ORDER BY table_name, ';
  return {
    columns: await rowsOf(
      database,
      `SELECT table_name, column_name, column_type, is_nullable, column_default, collation_name
       FROM information_schema.columns WHERE ${schema} ordinal_position`,
    ),
    indexes: await rowsOf(
      database,
      `SELECT table_name, index_name, non_unique, column_name, collation
       FROM information_schema.statistics WHERE ${schema} index_name, seq_in_index`,
    ),
    constraints: await rowsOf(
      database,
      `SELECT table_name, constraint_name, constraint_type
       FROM information_schema.table_constraints WHERE ${schema} constraint_name`,
    ),
    versions: await rowsOf(database, 'SELECT version FROM communication_schema_migrations ORDER BY version'),
    settings: await rowsOf(database, 'SELECT id, last_run_summary FROM automation_settings'),
    knowledge: await rowsOf(database, 'SELECT id, data_json FROM knowledge_entries ORDER BY id'),
    tasks: await rowsOf(database, 'SELECT * FROM workbench_client_tasks ORDER BY id'),
    customers: await rowsOf(database, 'SELECT * FROM customers ORDER BY id'),
    reports: await rowsOf(database, 'SELECT report_json FROM customer_merge_reports'),
    pending: await rowsOf(database, 'SELECT contact_id, reason FROM customer_identity_pending'),
    contacts: await rowsOf(database, 'SELECT * FROM contacts ORDER BY id'),
    messages: await rowsOf(database, 'SELECT * FROM messages ORDER BY id'),
    events: await rowsOf(database, 'SELECT id, kind, occurred_at FROM followup_events ORDER BY id'),
  };
}

const listedColumns = `SELECT concat(table_name, '.', column_name) AS name, data_type AS type, is_nullable AS nullable,
    column_default AS preset
  FROM information_schema.columns
  WHERE table_schema = schema() AND table_name NOT LIKE '%schema_migrations'`;

/** Every column by name: whether it holds a time, whether it may be empty, and its default. */
async function columnsOf(database: Database) {
  const { rows } = await database.query<{
    name: string;
    type: string;
    nullable: string;
    preset: string | null;
  }>(database.kind === 'mysql' ? listedColumns : listedColumns.replace('schema()', 'current_schema()'));
  return new Map(
    rows.map(({ name, type, nullable, preset }) => [
      name.replace(/_runs\.trigger$/, '_runs.trigger_type'),
      { isTime: /^(datetime|timestamp)/.test(type), nullable, preset: presetValue(preset) },
    ]),
  );
}

/** The default without the quotes, casts and zeros that the engines put around it. */
function presetValue(preset: string | null) {
  if (preset === null || preset === 'NULL') return null;
  const value = preset.replace(/::[a-z ]+$/, '').replace(/^'(.*)'$/, '$1');
  if (value === 'false') return 0;
  return value === '' || Number.isNaN(Number(value)) ? value : Number(value);
}
