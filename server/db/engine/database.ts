import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { folderContent, folderRefusals } from './database-folder.ts';
import type { SqlValue } from './parameter-values.ts';
import { type CommitListener, ToldDatabase } from './told-database.ts';

type DatabaseKind = 'embedded' | 'postgres' | 'mysql';

export interface QueryResult<Row> {
  rows: Row[];
  /** PostgreSQL: every statement that counts rows; MySQL: writes only; embedded engine: never. */
  affectedRows?: number;
}

/**
 * One connection inside one transaction. Everything that runs in a transaction goes through it: on the
 * embedded engine a statement sent through the handle would wait for its own transaction, and is refused.
 */
export interface DatabaseTransaction {
  readonly kind: DatabaseKind;
  /** Runs one statement, written for PostgreSQL with the placeholders `$1`, `$2`, … */
  query<Row extends object = Record<string, unknown>>(
    text: string,
    params?: readonly SqlValue[],
  ): Promise<QueryResult<Row>>;
  /** Runs text without parameters as it stands: several statements on PostgreSQL, exactly one on MySQL. */
  exec(text: string): Promise<void>;
}

/** The way to all stored data, the same over three engines. */
export interface Database extends DatabaseTransaction {
  /** Commits when the callback has succeeded, else rolls back and fails with the callback's error. */
  transaction<Result>(callback: (transaction: DatabaseTransaction) => Promise<Result>): Promise<Result>;
  /**
   * Hears of each commit before its writer goes on; gives what ends it. Whoever wraps a handle and has no such member is
   * asked anew each time.
   */
  onCommit?(listener: CommitListener): () => void;
  /** Gives the reason once an engine inside this process can only be brought back by a new process. */
  readonly breakdown?: Promise<Error>;
  close(): Promise<void>;
}

export interface DatabaseSettings {
  databaseClient: DatabaseKind;
  databaseUrl?: string | undefined;
  embeddedDbPath: string;
}

/** Opens the chosen engine. The two servers are first spoken to by the first statement. */
export async function createDatabase(settings: DatabaseSettings): Promise<Database> {
  if (settings.databaseClient === 'mysql') {
    const { createMysqlPool, MysqlDatabase } = await import('./mysql-database.ts');
    return new ToldDatabase(new MysqlDatabase(createMysqlPool(settings.databaseUrl ?? '')));
  }
  if (settings.databaseClient === 'postgres') {
    const { createPostgresPool, PostgresDatabase } = await import('./postgres-database.ts');
    return new ToldDatabase(new PostgresDatabase(createPostgresPool(settings.databaseUrl ?? '')));
  }
  const content = await folderContent(settings.embeddedDbPath);
  if (content === 'other files' || content === 'other version') throw new Error(folderRefusals[content]);
  await mkdir(dirname(settings.embeddedDbPath), { recursive: true });
  const { EmbeddedDatabase } = await import('./embedded-database.ts');
  const database = new EmbeddedDatabase(settings.embeddedDbPath);
  await database.ready();
  return new ToldDatabase(database);
}
