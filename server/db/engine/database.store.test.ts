import { describe, expect, inject, test } from 'vitest';
import { emptyDatabase, serverAddress } from '../../../test/engines/test-database.ts';
import { createTables } from '../migrations/table-changes.ts';
import { toBoolean } from '../records.ts';
import { createDatabase, type Database } from './database.ts';
import { databaseTimestamp } from './database-timestamp.ts';
import type { SqlValue } from './parameter-values.ts';

const engine = inject('engine');

async function databaseWithNotes(): Promise<Database> {
  const database = await emptyDatabase();
  await createTables(database, 'CREATE TABLE notes (id VARCHAR(36) PRIMARY KEY, body VARCHAR(255))');
  return database;
}

const noteIds = async (database: Database) =>
  (await database.query<{ id: string }>('SELECT id FROM notes ORDER BY id')).rows.map(({ id }) => id);

test('every engine gives back the same values', async () => {
  const database = await emptyDatabase();
  const [time, bytes] = database.kind === 'mysql' ? ['DATETIME(3)', 'BLOB'] : ['TIMESTAMPTZ', 'BYTEA'];
  await createTables(
    database,
    `CREATE TABLE samples (id INTEGER PRIMARY KEY, happened ${time}, day DATE, size BIGINT,
      price NUMERIC(20, 2), ratio DOUBLE PRECISION, body TEXT, marked INTEGER, hidden BOOLEAN, seal ${bytes})`,
  );
  const happened = databaseTimestamp('2024-05-01T00:09:10.120+08:00');
  const size = 9007199254740993n;
  const seal = new Uint8Array([0, 39, 92, 255]);
  for (const row of [
    [1, happened, '2024-05-01', size, '12345678901234567.80', 0.1, 'x', 1, true, seal],
    [2, null, undefined, -1, 2, null, '', 0, false, null],
  ]) {
    await database.query('INSERT INTO samples VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10)', row);
  }

  const { rows } = await database.query('SELECT * FROM samples ORDER BY id');
  expect(
    rows.map(({ hidden, seal, ...row }) => ({
      ...row,
      hidden: toBoolean(hidden),
      seal: seal instanceof Uint8Array ? [...seal] : seal,
    })),
  ).toEqual([
    {
      id: 1,
      happened: '2024-04-30T16:09:10.120Z',
      day: '2024-05-01',
      size: '9007199254740993',
      price: '12345678901234567.80',
      ratio: 0.1,
      body: 'x',
      marked: 1,
      hidden: true,
      seal: [...seal],
    },
    {
      id: 2,
      happened: null,
      day: null,
      size: '-1',
      price: '2.00',
      ratio: null,
      body: '',
      marked: 0,
      hidden: false,
      seal: null,
    },
  ]);
  const found = await database.query('SELECT id FROM samples WHERE happened = $1 AND size = $2', [
    happened,
    size,
  ]);
  expect(found.rows).toEqual([{ id: 1 }]);
});

test('text arrives as it was written, and what cannot be stored is refused', async () => {
  const database = await databaseWithNotes();
  const body = `it's ? $1 "x" \\ \\' \n --  /* 你好 👋 */ \u2028`;
  await database.query("INSERT INTO notes VALUES ('it''s ? \\ $1', $1)", [`\0${body}`]);
  const { rows } = await database.query(
    `SELECT id, body AS "select", 'a' || $1::text AS joined FROM notes WHERE 'A' = 'a' OR body = $2`,
    ['b', body],
  );
  expect(rows).toEqual([{ id: "it's ? \\ $1", select: body, joined: 'ab' }]);

  // In place of one placeholder, an array would become two values.
  const values: unknown[] = [['a', 'b'], { id: 'a' }, new Date(), Number.NaN, Number.POSITIVE_INFINITY];
  for (const value of values) {
    const written = database.query('INSERT INTO notes (id) VALUES ($1)', [value as SqlValue]);
    await expect(written).rejects.toThrow('cannot be an SQL parameter');
  }
  await expect(database.query("INSERT INTO notes VALUES ('long', $1)", ['x'.repeat(256)])).rejects.toThrow();
  expect(await noteIds(database)).toHaveLength(1);

  // The servers count the rows that a write has matched, changed or not.
  const affectedRows = database.kind === 'embedded' ? {} : { affectedRows: 1 };
  expect(await database.query('UPDATE notes SET body = body')).toEqual({ rows: [], ...affectedRows });
});

describe('a transaction', () => {
  test('is kept whole, or leaves nothing and fails with the first error', async () => {
    const database = await databaseWithNotes();
    const ended = await database.transaction(async (transaction) => {
      await transaction.query("INSERT INTO notes (id) VALUES ('kept')");
      return transaction;
    });
    await expect(ended.query("INSERT INTO notes (id) VALUES ('late')")).rejects.toThrow();

    const refusal = new Error('refused');
    const failed = database.transaction(async (transaction) => {
      await transaction.query("INSERT INTO notes (id) VALUES ('a')");
      await transaction.exec("INSERT INTO notes (id) VALUES ('b')");
      throw refusal;
    });
    await expect(failed).rejects.toBe(refusal);
    expect(await noteIds(database)).toEqual(['kept']);
  });

  test.runIf(engine === 'embedded')(
    'refuses what would wait for its own end, and nothing later',
    async () => {
      const database = await databaseWithNotes();
      let after = Promise.resolve<unknown>(undefined);
      const wrong = database.transaction(async (transaction) => {
        await transaction.query("INSERT INTO notes (id) VALUES ('undone')");
        after = transaction.query('SELECT 1').then(() => wrong.catch(() => noteIds(database)));
        await database.query("INSERT INTO notes (id) VALUES ('never')");
      });
      await expect(wrong).rejects.toThrow('write transaction.query, not database.query');
      expect(await after).toEqual([]);
    },
  );

  test.skipIf(engine === 'embedded')('that loses its connection writes nothing', async () => {
    const database = await databaseWithNotes();
    const lost = database.transaction(async (transaction) => {
      await transaction.query("INSERT INTO notes (id) VALUES ('lost')");
      await endConnection(database, transaction);
      await transaction.query("INSERT INTO notes (id) VALUES ('never sent')");
    });
    await expect(lost).rejects.toThrow();
    await database.transaction((transaction) => transaction.query("INSERT INTO notes (id) VALUES ('next')"));
    expect(await noteIds(database)).toEqual(['next']);
  });

  test('fails when a statement failed, though its callback went on', async () => {
    const database = await databaseWithNotes();
    const failed = database.transaction(async (transaction) => {
      await transaction.query("INSERT INTO notes (id) VALUES ('a')");
      await transaction.query("INSERT INTO notes (id) VALUES ('a')").catch(() => {});
    });
    await expect(failed).rejects.toThrow();
    expect(await noteIds(database)).toEqual([]);
  });
});

async function endConnection(database: Database, transaction: Pick<Database, 'query'>): Promise<void> {
  if (database.kind === 'mysql') {
    const { rows } = await transaction.query('SELECT connection_id() AS id');
    await database.exec(`KILL ${rows[0]?.id}`);
  } else {
    const { rows } = await transaction.query<{ id: number }>('SELECT pg_backend_pid() AS id');
    await database.query('SELECT pg_terminate_backend($1)', [rows[0]?.id]);
  }
}

test.runIf(engine === 'mariadb')('a MySQL address names user, password, database and TLS', async () => {
  const address = new URL(await serverAddress('mariadb'));
  const connect = (databaseUrl: string) =>
    createDatabase({ databaseClient: 'mysql', databaseUrl, embeddedDbPath: '' });
  const admin = await connect(address.href);
  await admin.exec('CREATE DATABASE `my data`');
  await admin.exec("CREATE USER 'me@home' IDENTIFIED BY 'a/b?'");
  await admin.exec("GRANT ALL ON `my data`.* TO 'me@home'");
  await admin.close();

  Object.assign(address, { username: 'me%40home', password: 'a%2Fb%3F', pathname: '/my%20data' });
  const plain = await connect(`${address}?ssl-mode=Disabled`);
  expect((await plain.query('SELECT database() AS name')).rows).toEqual([{ name: 'my data' }]);
  await plain.close();
  const sealed = await connect(`${address}?ssl-mode=required`);
  await expect(sealed.query('SELECT 1')).rejects.toThrow('Server does not support secure connection');
  await sealed.close();
});
