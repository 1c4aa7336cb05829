import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout } from 'node:timers/promises';
import { describe, expect, onTestFinished, test } from 'vitest';
import { insertOldRecords, migrateTo } from '../../../test/builders/old-records.ts';
import { emptyDatabase, serverAddress } from '../../../test/engines/test-database.ts';
import { createDatabase, type Database } from '../engine/database.ts';
import { migrate } from './migrate.ts';
import { versionsFor } from './versions.ts';

describe('the schema on MySQL', () => {
  test('it has the versions of the PostgreSQL schema', () => {
    const names = (engine: 'mysql' | 'postgres') =>
      versionsFor(engine).map(({ version, name }) => `${version} ${name}`);
    expect(names('mysql')).toEqual(names('postgres'));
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
      [0, 200, 400].map(async (earliest) => {
        const { address, database } = await databaseWithRecords();
        const moment = earliest + Math.round(Math.random() * 200);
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

  test('what held 64 KB in an older installation holds as much as in a new one', async () => {
    const { database } = await databaseWithRecords();
    await migrateTo(database, 43);
    const types = () =>
      rowsOf(
        database,
        `SELECT table_name, column_name, column_type, is_nullable FROM information_schema.columns
         WHERE table_schema = database() AND column_type LIKE '%text'
           AND table_name IN ('workbench_product_intakes', 'training_profiles')
         ORDER BY table_name, column_name`,
      );
    const asNew = await types();
    await database.exec('ALTER TABLE workbench_product_intakes MODIFY data_json TEXT NOT NULL');
    await database.exec(
      `ALTER TABLE training_profiles MODIFY summary TEXT NOT NULL, MODIFY guidelines_json TEXT NOT NULL,
         MODIFY signature_phrases_json TEXT NOT NULL, MODIFY guardrails_json TEXT NOT NULL,
         MODIFY examples_json TEXT NOT NULL`,
    );
    await database.exec('ALTER TABLE workbench_documents MODIFY private_json TEXT NOT NULL');
    await migrate(database);
    expect(await types()).toEqual(asNew);
    const details = JSON.stringify({ pricingDecisions: ['x'.repeat(100_000)] });
    await database.query('UPDATE workbench_documents SET private_json = $1', [details]);
    expect(await rowsOf(database, 'SELECT private_json FROM workbench_documents')).toEqual([
      { private_json: details },
    ]);
  });

  test('a change that the server finishes for a killed run does not stop the next one', async () => {
    const { address, database } = await databaseWithRecords();
    await migrate(database);
    const key = 'communication_fk_message_conversation';
    await database.exec('DELETE FROM communication_schema_migrations WHERE version = 36');
    await database.exec(
      `ALTER TABLE messages ADD CONSTRAINT ${key} FOREIGN KEY (conversation_id) REFERENCES conversations (id)`,
    );
    const other = await createDatabase({
      databaseClient: 'mysql',
      databaseUrl: address,
      embeddedDbPath: '',
    });
    onTestFinished(() => other.close());

    const drop = `ALTER TABLE messages DROP FOREIGN KEY ${key}`;
    const waiting = (count: number) =>
      expect
        .poll(() => rowsOf(other, `SELECT id FROM information_schema.processlist WHERE info = '${drop}'`))
        .toHaveLength(count);
    // A reader keeps both runs waiting for the table, one behind the other. The killed one's row is on its way as well.
    const runs = await other.transaction(async (reader) => {
      await reader.query('SELECT count(*) FROM messages');
      await reader.exec("INSERT INTO communication_schema_migrations VALUES (36, 'killed', now())");
      const killed = other.exec(drop);
      await waiting(1);
      const next = migrate(database);
      await waiting(2);
      return { finished: Promise.all([killed, next]) };
    });
    await runs.finished;
    expect(await rowsOf(database, 'SELECT version FROM communication_schema_migrations')).toHaveLength(
      versionsFor('mysql').length,
    );
  });
});

async function databaseWithRecords() {
  const address = await serverAddress('mariadb');
  const database = await createDatabase({
    databaseClient: 'mysql',
    databaseUrl: address,
    embeddedDbPath: '',
  });
  onTestFinished(() => database.close());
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
    const { createDatabase } = await import(${module('../engine/database.ts')});
    const { migrate } = await import(${module('./migrate.ts')});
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
