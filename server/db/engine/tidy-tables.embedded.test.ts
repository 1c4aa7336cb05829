import type { StatsFs } from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { expect, onTestFinished, test, vi } from 'vitest';
import { emptyDatabase } from '../../../test/engines/test-database.ts';
import type { Database } from './database.ts';
import { tidyTables } from './tidy-tables.ts';

/** The engine itself counts changes once a second. */
const noteChanges = (database: Database) => database.exec('SELECT pg_stat_force_next_flush()');

test('neither a table whose rows change all the time nor the journal grows', async () => {
  const database = await emptyDatabase();
  await database.exec('CREATE TABLE "Logins" (state TEXT); INSERT INTO "Logins" VALUES (NULL)');
  const sizeAfterChanges = async () => {
    for (let change = 0; change < 50; change++) {
      await database.exec(
        `UPDATE "Logins" SET state = (SELECT string_agg(md5(random()::text), '') FROM generate_series(1, 600))`,
      );
    }
    await noteChanges(database);
    await tidyTables(database, tmpdir());
    const { rows } = await database.query(`SELECT pg_total_relation_size('"Logins"') AS size`);
    return Number(rows[0]?.size);
  };
  const size = await sizeAfterChanges();
  await database.exec(`SELECT pg_logical_emit_message(false, 'test', repeat('x', 20000000))`);
  expect(await sizeAfterChanges()).toBeLessThan(1.5 * size);
  const journal =
    'SELECT (pg_current_wal_insert_lsn() - redo_lsn)::integer AS size FROM pg_control_checkpoint()';
  expect((await database.query(journal)).rows[0]?.size).toBeLessThan(10_000_000);
});

test('tables filled in an earlier run are counted with the one that changes, once the disk has room', async () => {
  const database = await emptyDatabase();
  await database.exec(
    `CREATE TABLE messages AS SELECT generate_series(1, 9) AS id; CREATE TABLE translations AS TABLE messages`,
  );
  await noteChanges(database);
  await database.exec('SELECT pg_stat_reset(); UPDATE messages SET id = -id');
  await noteChanges(database);
  const counts = async () => {
    await tidyTables(database, tmpdir());
    const tables = `SELECT reltuples::integer AS count FROM pg_class WHERE relname IN ('messages', 'translations')`;
    return (await database.query<{ count: number }>(tables)).rows.map(({ count }) => count);
  };
  const full = { bavail: 1, bsize: 4096 } as StatsFs;
  const disk = vi.spyOn(promises, 'statfs').mockResolvedValueOnce(full).mockResolvedValueOnce(full);
  syncBuiltinESMExports();
  onTestFinished(() => {
    disk.mockRestore();
    syncBuiltinESMExports();
  });
  expect(await counts()).toEqual([-1, -1]);
  expect(await counts()).toEqual([9, 9]);
});
