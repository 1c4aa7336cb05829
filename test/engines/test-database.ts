import { randomUUID } from 'node:crypto';
import { tracingChannel } from 'node:diagnostics_channel';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, inject, onTestFinished } from 'vitest';
import { createDatabase, type Database } from '../../server/db/engine/database.ts';
import { migrate } from '../../server/db/migrations/migrate.ts';
import { openDatabase } from '../../server/db/open-database.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** The engine on which this project runs the store tests. */
    engine: 'embedded' | 'postgres' | 'mariadb';
    /** Addresses of the run's throw-away servers; a project has those that it starts. */
    postgres: string;
    mariadb: string;
    /** The file that lists what MariaDB has accepted. */
    statements: string;
  }
}

const clients = { postgres: 'postgres', mariadb: 'mysql' } as const;

/** The address of a new, empty database on one of the run's servers. */
export async function serverAddress(server: 'postgres' | 'mariadb'): Promise<string> {
  const address = new URL(inject(server));
  const name = `test_${randomUUID().replaceAll('-', '')}`;
  const admin = await createDatabase({
    databaseClient: clients[server],
    databaseUrl: address.href,
    embeddedDbPath: '',
  });
  await admin.exec(`CREATE DATABASE ${name}`);
  await admin.close();
  address.pathname = `/${name}`;
  return address.href;
}

if (inject('engine') === 'mariadb') noteStatements();

/** A handle on a new, empty database of the project's engine; closed when the test ends. */
export async function emptyDatabase(): Promise<Database> {
  const database = await newDatabase(onTestFinished);
  if (database.kind === 'embedded') await database.exec('DROP SCHEMA public CASCADE; CREATE SCHEMA public');
  return database;
}

/**
 * A handle on a new database with all tables, closed after the file's last test. Called once, at the top of the
 * file; its tests keep apart by building owners of their own.
 */
export async function testDatabase(): Promise<Database> {
  const database = await newDatabase(afterAll);
  await migrate(database);
  return database;
}

/** What another server on the same data has: connections of its own. The embedded engine has one handle for all. */
export async function sharedDatabase(database: Database): Promise<Database> {
  const engine = inject('engine');
  if (engine === 'embedded') return database;
  const name = engine === 'mariadb' ? 'DATABASE()' : 'current_database()';
  const { rows } = await database.query<{ name: string }>(`SELECT ${name} AS name`);
  const other = await createDatabase({
    databaseClient: clients[engine],
    databaseUrl: new URL(`/${rows[0]?.name}`, inject(engine)).href,
    embeddedDbPath: '',
  });
  onTestFinished(() => other.close());
  return other;
}

async function newDatabase(atTheEnd: (cleanUp: () => Promise<void>) => void): Promise<Database> {
  const engine = inject('engine');
  if (engine !== 'embedded') {
    const databaseUrl = await serverAddress(engine);
    const database = await createDatabase({
      databaseClient: clients[engine],
      databaseUrl,
      embeddedDbPath: '',
    });
    atTheEnd(() => database.close());
    return database;
  }
  // A copy of what `npm test` has prepared. A bare `vitest` does not see changes to versions that are in it.
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-embedded-'));
  const database = await openDatabase({
    databaseClient: 'embedded',
    embeddedDbPath: join(folder, 'database'),
  });
  atTheEnd(async () => {
    await database.close();
    rmSync(folder, { recursive: true });
  });
  return database;
}

/** Lists what MariaDB accepts from this process: each statement once, and without the values. */
function noteStatements(): void {
  const noted = new Set<string>();
  tracingChannel('mysql2:query').asyncEnd.subscribe((message) => {
    const { query, error } = message as { query: string; error?: unknown };
    const statement = query.replace(/X?'(?:[^'\\]|\\.)*'/gs, `''`).replace(/\b\d+\b/g, '1');
    if (error || noted.has(statement)) return;
    noted.add(statement);
    appendFileSync(inject('statements'), `${statement}\0`);
  });
}
