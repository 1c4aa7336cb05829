import { hasErrorCode } from '../../../tools/error-code.ts';
import type { Database } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { mysqlLedger, openMysqlLedger } from './migrate-mysql.ts';
import type { Ledger } from './schema-version.ts';
import { versionsFor } from './versions.ts';

/** Hears that an older database is brought up to date, which may take minutes, and that it is done. */
export type UpgradeListener = (news: 'upgrading' | 'upgraded') => Promise<void>;

/** Brings a database to the newest schema version. A version that fails or is interrupted is tried again by the next run. */
export async function migrate(database: Database, tell?: UpgradeListener): Promise<void> {
  const { passed, pass } = await (database.kind === 'mysql' ? openMysqlLedger : openLedger)(database);
  const missing = versionsFor(database.kind).filter(({ version }) => !passed.has(version));
  const isUpgrade = passed.size > 0 && missing.length > 0;
  if (isUpgrade) await tell?.('upgrading');
  for (const version of missing) await pass(version);
  if (isUpgrade) await tell?.('upgraded');
}

/** For a server that changes no schema by itself: in production a person does it, at a time of their own. */
export async function refuseOutdated(database: Database): Promise<void> {
  const ledger = database.kind === 'mysql' ? mysqlLedger : 'schema_migrations';
  const { rows } = await database
    .query<{ version: number }>(`SELECT version FROM ${ledger}`)
    .catch((error: unknown) => {
      if (hasErrorCode(error, '42P01', 'ER_NO_SUCH_TABLE')) return { rows: [] };
      throw error;
    });
  const passed = new Set(rows.map(({ version }) => version));
  const missing = versionsFor(database.kind).filter(({ version }) => !passed.has(version));
  if (missing.length === 0) return;
  throw new Error(
    `The database lacks ${missing.length} schema versions: run the command server/scripts/migrate.ts, then start again`,
  );
}

/** Each version commits together with its row, so that one that fails leaves nothing. */
async function openLedger(database: Database): Promise<Ledger> {
  await database.exec(`
    CREATE TABLE IF NOT EXISTS schema_migrations (
      version INTEGER PRIMARY KEY,
      name TEXT NOT NULL,
      applied_at TIMESTAMPTZ NOT NULL
    )`);
  const { rows } = await database.query<{ version: number }>('SELECT version FROM schema_migrations');
  return {
    passed: new Set(rows.map(({ version }) => version)),
    pass: ({ version, name, apply }) =>
      database.transaction(async (transaction) => {
        await apply(transaction);
        await transaction.query(
          'INSERT INTO schema_migrations (version, name, applied_at) VALUES ($1, $2, $3)',
          [version, name, databaseTimestamp(new Date())],
        );
      }),
  };
}
