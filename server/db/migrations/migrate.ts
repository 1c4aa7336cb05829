import { backfillCustomerFacts, migrateCustomerIdentities } from '../crm/customer-migration.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { seedSharedKnowledge } from '../knowledge/knowledge-seeding.ts';
import { migrateLocalReads } from './local-reads.ts';
import { migrateMysql } from './mysql/migrate-mysql.ts';
import type { Migration } from './postgres/migration.ts';
import { versions1To6 } from './postgres/versions-1-6.ts';
import { versions7To21 } from './postgres/versions-7-21.ts';
import { versions22To43 } from './postgres/versions-22-43.ts';

const migrations: readonly Migration[] = [...versions1To6, ...versions7To21, ...versions22To43];

/** What a version does after its statements. These functions may use only the columns of their own version. */
const steps: Record<number, (transaction: DatabaseTransaction) => Promise<unknown>> = {
  31: seedSharedKnowledge,
  38: async (transaction) => {
    await migrateCustomerIdentities(transaction);
    await backfillCustomerFacts(transaction);
  },
  43: migrateLocalReads,
};

/** The newest version, the same on every engine. */
export const latestSchemaVersion = Math.max(...migrations.map(({ version }) => version));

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
  for (const migration of migrations) {
    if (applied.has(migration.version)) continue;
    await database.transaction((transaction) => applyMigration(transaction, migration));
  }
}

/** Runs one version inside the caller's transaction and records it. */
export async function applyMigration(transaction: DatabaseTransaction, migration: Migration): Promise<void> {
  const { version, name, sql } = migration;
  await transaction.exec(sql);
  await steps[version]?.(transaction);
  await transaction.query('INSERT INTO schema_migrations (version, name, applied_at) VALUES ($1, $2, $3)', [
    version,
    name,
    databaseTimestamp(new Date()),
  ]);
}
