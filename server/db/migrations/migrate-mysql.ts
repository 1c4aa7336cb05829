import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { Database } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { createMysqlTables } from '../engine/mysql-schema.ts';
import { communicationTables } from '../schema/table-catalogue.ts';
import type { Ledger, SchemaVersion } from './schema-version.ts';

export const mysqlLedger = 'communication_schema_migrations';

/**
 * The database may be shared: tables of ours in a database without our ledger belong to somebody else, and nothing is
 * written there.
 */
export async function openMysqlLedger(database: Database): Promise<Ledger> {
  const tables = await tableNames(database);
  if (!tables.has(mysqlLedger)) {
    const foreign = communicationTables.filter(({ name }) => tables.has(name)).map(({ name }) => name);
    if (foreign.length > 0) {
      throw new Error(`Refusing to adopt unowned tables in shared MySQL database: ${foreign.join(', ')}`);
    }
    await createMysqlTables(
      database,
      `CREATE TABLE IF NOT EXISTS ${mysqlLedger} (
        version INT NOT NULL PRIMARY KEY,
        name VARCHAR(191) NOT NULL,
        applied_at DATETIME(3) NOT NULL
      )`,
    );
  }
  const { rows } = await database.query(`SELECT version FROM ${mysqlLedger}`);
  return {
    passed: new Set(rows.map((row) => Number(row.version))),
    async pass(version) {
      try {
        await applyVersion(database, version);
      } catch (error) {
        // The server finishes the last statement of a run that was killed. On a large table this run has asked
        // whether the change is needed, waited for it, and found it made. Asked again, the version passes over it.
        if (!isMadeAlready(error)) throw error;
        await applyVersion(database, version);
      }
    },
  };
}

function applyVersion(database: Database, { version, name, apply }: SchemaVersion): Promise<void> {
  return database.transaction(async (transaction) => {
    await apply(transaction);
    // The server may have recorded it meanwhile for a run that was killed.
    await insertIfAbsent(transaction, mysqlLedger, {
      version,
      name,
      applied_at: databaseTimestamp(new Date()),
    });
  });
}

/**
 * A column, an index or a foreign key that exists, or one to be dropped that is gone. Of a foreign key that exists
 * MariaDB says that it cannot create the table.
 */
function isMadeAlready(error: unknown): boolean {
  const codes = [
    'ER_DUP_FIELDNAME',
    'ER_DUP_KEYNAME',
    'ER_FK_DUP_NAME',
    'ER_CANT_CREATE_TABLE',
    'ER_CANT_DROP_FIELD_OR_KEY',
  ];
  return error instanceof Error && 'code' in error && codes.includes(String(error.code));
}

async function tableNames(database: Database): Promise<Set<unknown>> {
  const { rows } = await database.query(
    'SELECT table_name AS table_name FROM information_schema.tables WHERE table_schema = database()',
  );
  return new Set(rows.map((row) => row.table_name));
}
