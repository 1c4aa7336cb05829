import type { Database } from './database.ts';

/**
 * Lets the tables that have changed use the room of rows that are gone, and counts roughly what they hold, by which
 * statements choose their index. Database servers do so by themselves; the embedded engine would only grow, and slow
 * down with every year. Run often, it holds up nobody.
 */
export async function tidyTables(database: Database): Promise<void> {
  if (database.kind !== 'embedded') return;
  // Enough to choose an index by, in a tenth of the time.
  await database.exec('SET default_statistics_target = 10');
  const { rows } = await database.query<{ name: string }>(
    `SELECT format('%I.%I', schemaname, relname) AS name FROM pg_stat_user_tables WHERE n_mod_since_analyze > 0`,
  );
  for (const { name } of rows) await database.exec(`VACUUM (ANALYZE) ${name}`);
  // A start after a crash goes through all that was written since.
  if (rows.length > 0) await database.exec('CHECKPOINT');
}
