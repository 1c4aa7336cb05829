import { setTimeout as delay } from 'node:timers/promises';
import { DISK_RESERVE_BYTES, freeBytes } from '../../../tools/data-safety/work-folders.ts';
import type { Database } from './database.ts';

/** Lets those who wait for the engine have their turn. */
const PAUSE_MS = 100;
/** A start after a crash goes through that much in a moment. */
const JOURNAL_BYTES = 16 * 1024 * 1024;

/**
 * Lets the tables that have changed use the room of rows that are gone, and counts roughly what they hold, by which
 * statements choose their index. Database servers do so by themselves; the embedded engine, whose files lie in the
 * folder, would only grow, and slow down with every year.
 */
export async function tidyTables(database: Database, folder: string): Promise<void> {
  if (database.kind !== 'embedded') return;
  await dropSpareDatabases(database);
  // Enough to choose an index by, in a tenth of the time.
  await database.exec('SET default_statistics_target = 10');
  for (const { name, size, isToCount } of await changedTables(database)) {
    await delay(PAUSE_MS, undefined, { ref: false });
    await shortenJournal(database);
    // The journal may take a copy of the whole table, and on a full disk the engine would break down.
    if ((await freeBytes(folder)) < 2 * Number(size) + DISK_RESERVE_BYTES) continue;
    await database.exec(`VACUUM ${isToCount ? '(ANALYZE)' : ''} ${name}`);
  }
}

/**
 * The engine is made with two empty databases, for others to be made from. Nobody ever does, and they are half of all the files
 * that a backup has to read, pack and check.
 */
export async function dropSpareDatabases(database: Database): Promise<void> {
  const others = 'datname <> current_database()';
  const { rows } = await database.query<{ name: string }>(
    `SELECT format('%I', datname) AS name FROM pg_database WHERE ${others}`,
  );
  if (rows.length === 0) return;
  await database.exec(`UPDATE pg_database SET datistemplate = false WHERE ${others}`);
  for (const { name } of rows) await database.exec(`DROP DATABASE ${name}`);
}

/** By itself the engine keeps its whole journal until it is closed. */
async function shortenJournal(database: Database): Promise<void> {
  const { rows } = await database.query<{ size: string }>(
    'SELECT pg_current_wal_insert_lsn() - redo_lsn AS size FROM pg_control_checkpoint()',
  );
  if (Number(rows[0]?.size) > JOURNAL_BYTES) await database.exec('CHECKPOINT');
}

/**
 * Tables that were never counted are among them: a join of one with a counted table may read all of it for a few rows.
 * Counting reads all over the disk, so each run of the program does it once, and again only after many changes.
 */
async function changedTables(database: Database) {
  const { rows } = await database.query<{ name: string; size: string; isToCount: boolean }>(
    `SELECT format('%I.%I', s.schemaname, s.relname) AS name, pg_total_relation_size(s.relid) AS size,
       s.last_analyze IS NULL OR s.n_mod_since_analyze > c.reltuples / 10 AS "isToCount"
     FROM pg_stat_user_tables s JOIN pg_class c ON c.oid = s.relid
     WHERE c.reltuples < 0 OR s.n_mod_since_analyze > 0`,
  );
  return rows;
}
