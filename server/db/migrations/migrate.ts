import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { migrateMysql } from './migrate-mysql.ts';
import type { SchemaVersion } from './schema-version.ts';
import { versionsFor } from './versions.ts';

/**
 * Brings a database to the newest schema version. Each version commits together with its row in the ledger, so a
 * version that fails or is interrupted leaves nothing and is tried again by the next run.
 */
export async function migrate(database: Database): Promise<void> {
  if (database.kind === 'mysql') return migrateMysql(database);
  await database.exec(`
    CREATE TABLE IF NOT EXISTS schema_migrations (
      version INTEGER PRIMARY KEY,
      name TEXT NOT NULL,
      applied_at TIMESTAMPTZ NOT NULL
    )`);
  const { rows } = await database.query<{ version: number }>('SELECT version FROM schema_migrations');
  const applied = new Set(rows.map(({ version }) => version));
  for (const migration of versionsFor(database.kind)) {
    if (applied.has(migration.version)) continue;
    await database.transaction((transaction) => applyMigration(transaction, migration));
  }
}

/** Runs one version inside the caller's transaction and records it. */
async function applyMigration(
  transaction: DatabaseTransaction,
  { version, name, apply }: SchemaVersion,
): Promise<void> {
  await apply(transaction);
  await transaction.query('INSERT INTO schema_migrations (version, name, applied_at) VALUES ($1, $2, $3)', [
    version,
    name,
    databaseTimestamp(new Date()),
  ]);
}
