import fs from 'node:fs';
import { cp, mkdtemp, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serve } from '../../../test/builders/loopback-server.ts';
import { openDatabase } from '../open-database.ts';
import { createDatabase } from './database.ts';
import { databaseTimestamp } from './database-timestamp.ts';
import { removeUsedJournal } from './embedded-journal.ts';

test.each([
  ['mysql', 'no address', 'Invalid URL'],
  ['mysql', 'postgres://user@host/data', 'DATABASE_URL must use the mysql protocol'],
  ['mysql', 'mysql://user@host', 'DATABASE_URL must include a MySQL database name'],
  ['postgres', 'no address', 'DATABASE_URL must use the postgres protocol'],
  ['postgres', 'mysql://user@host/data', 'DATABASE_URL must use the postgres protocol'],
] as const)('%s refuses "%s" before it connects', async (databaseClient, databaseUrl, message) => {
  await expect(createDatabase({ databaseClient, databaseUrl, embeddedDbPath: '' })).rejects.toThrow(message);
});

test('the embedded engine creates its folder and keeps what was written, also when the disk fails', async () => {
  const root = await mkdtemp(join(tmpdir(), 'embedded-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const settings = { databaseClient: 'embedded', embeddedDbPath: join(root, 'new/folder/pgdata') } as const;
  const first = await createDatabase(settings);
  await first.exec('CREATE TABLE notes (body TEXT); INSERT INTO notes VALUES (1)');
  await first.close();
  expect((await stat(settings.embeddedDbPath)).mode & 0o777).toBe(0o700);
  const second = await createDatabase(settings);
  const notes = 'SELECT body FROM notes';
  expect((await second.query(notes)).rows).toEqual([{ body: '1' }]);

  // Where the journal's next file belongs, none can be made.
  const journal = join(settings.embeddedDbPath, 'pg_wal');
  await rename(journal, `${journal}.away`);
  await second.query('SELECT pg_switch_wal()').catch(() => {});
  for (const statement of ['INSERT INTO notes VALUES (2)', notes]) {
    await expect(second.query(statement)).rejects.toThrow('could not create file');
  }
  await rename(`${journal}.away`, journal);
  await second.close();
  const third = await createDatabase(settings);
  expect((await third.query(notes)).rows).toEqual([{ body: '1' }]);
  await third.close();
});

test('the embedded engine answers only when a change is on the disk, and gives up when the disk refuses', async () => {
  const flush = vi.spyOn(fs, 'fsyncSync');
  syncBuiltinESMExports();
  onTestFinished(() => {
    flush.mockRestore();
    syncBuiltinESMExports();
  });
  const root = await mkdtemp(join(tmpdir(), 'embedded-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: join(root, 'pgdata') });
  await database.exec('CREATE TABLE notes (body TEXT)');
  flush.mockClear();
  await database.query('INSERT INTO notes VALUES (1)');
  expect(flush).toHaveBeenCalled();

  flush.mockImplementation(() => {
    throw Object.assign(new Error('The disk has failed'), { code: 'EIO' });
  });
  await expect(database.query('INSERT INTO notes VALUES (2)')).rejects.toThrow('could not fsync file');
  expect((await database.breakdown)?.message).toContain('could not fsync file');
  await database.close();
});

/** A library for the engine, whose only content is `globalThis.hasRun = true`. */
const library =
  'AGFzbQEAAAAADwhkeWxpbmsuMAEENQAAAAIkAgNlbnYGbWVtb3J5AgAAA2Vudg1fX21lbW9yeV9iYXNlA38ABgsCfwBBAAt/AEElCwciAg5fX3N0YX' +
  'J0X2VtX2FzbQMBDV9fc3RvcF9lbV9hc20DAgsrAQAjAAslfTsgZ2xvYmFsVGhpcy5oYXNSdW4gPSB0cnVlOyAoKSA9PiB7AA==';

test('the embedded engine runs no code that lies in the folder of a database', async () => {
  const root = await mkdtemp(join(tmpdir(), 'embedded-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: join(root, 'pgdata') });
  await writeFile(join(root, 'pgdata/brought'), library, 'base64');
  await expect(database.exec("LOAD '/pglite/data/brought'")).rejects.toThrow('could not load library');
  expect(globalThis).not.toHaveProperty('hasRun');
  await database.close();
});

test('the embedded engine leaves no used-up journal behind, and all of it after a crash', async () => {
  const root = await mkdtemp(join(tmpdir(), 'embedded-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const [folder, crashed] = [join(root, 'pgdata'), join(root, 'crashed')];
  const journal = async (of: string) => (await readdir(join(of, 'pg_wal'))).filter((name) => /^0/.test(name));
  const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath: folder });
  await database.exec(`
    SELECT pg_logical_emit_message(false, 'test', repeat('x', 40000000));
    CREATE TABLE notes AS SELECT 'kept' AS body`);
  await cp(folder, crashed, { recursive: true });
  await database.close();
  expect(await journal(folder)).toHaveLength(1);

  const whole = await journal(crashed);
  expect(whole.length).toBeGreaterThan(2);
  await removeUsedJournal(crashed);
  expect(await journal(crashed)).toEqual(whole);
  for (const embeddedDbPath of [folder, crashed]) {
    const next = await createDatabase({ databaseClient: 'embedded', embeddedDbPath });
    expect((await next.query('SELECT body FROM notes')).rows).toEqual([{ body: 'kept' }]);
    await next.close();
  }
});

test('the embedded engine leaves alone what is no database of its own', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'embedded-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const open = () => createDatabase({ databaseClient: 'embedded', embeddedDbPath: folder });
  await writeFile(join(folder, 'customers'), 'valuable');
  await expect(open()).rejects.toThrow('PG_VERSION is missing');
  await writeFile(join(folder, 'PG_VERSION'), '17\n');
  await expect(open()).rejects.toThrow('another version of its engine');
  expect((await readdir(folder)).sort()).toEqual(['PG_VERSION', 'customers']);
});

test('a timestamp that is no time is refused', () => {
  expect(() => databaseTimestamp('tomorrow')).toThrow('Invalid database timestamp: tomorrow');
});

test('who asks the embedded engine for one thing after another lets others in between', async () => {
  const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: 'memory://' });
  const server = createServer((_request, response) => response.end());
  const url = await serve(server);
  let isAnswered = false;
  fetch(url).then(() => {
    isAnswered = true;
  });
  for (let count = 0; count < 1000 && !isAnswered; count++) {
    await database.query('SELECT COUNT(*) FROM generate_series(1, 20000)');
  }
  expect(isAnswered).toBe(true);
  await database.close();
});
