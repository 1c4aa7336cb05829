import { expect, test } from 'vitest';
import { emptyDatabase } from '../../../test/engines/test-database.ts';
import { tidyTables } from './tidy-tables.ts';

test('a table whose rows change all the time does not grow', async () => {
  const database = await emptyDatabase();
  await database.exec('CREATE TABLE "Logins" (state TEXT); INSERT INTO "Logins" VALUES (NULL)');
  const sizeAfterChanges = async () => {
    for (let change = 0; change < 50; change++) {
      await database.exec(
        `UPDATE "Logins" SET state = (SELECT string_agg(md5(random()::text), '') FROM generate_series(1, 600))`,
      );
    }
    // The engine itself counts changes once a second.
    await database.exec('SELECT pg_stat_force_next_flush()');
    await tidyTables(database);
    const journal =
      'SELECT (pg_current_wal_insert_lsn() - redo_lsn)::integer AS size FROM pg_control_checkpoint()';
    expect((await database.query(journal)).rows[0]?.size).toBeLessThan(10_000);
    const { rows } = await database.query(`SELECT pg_total_relation_size('"Logins"') AS size`);
    return Number(rows[0]?.size);
  };
  const size = await sizeAfterChanges();
  expect(await sizeAfterChanges()).toBeLessThan(1.5 * size);
});
