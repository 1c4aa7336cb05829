import { Pool, type PoolClient, types } from 'pg';
import type { Database, DatabaseTransaction, QueryResult } from './database.ts';
import { postgresParams, type SqlValue } from './parameter-values.ts';
import { postgresParsers } from './postgres-values.ts';
import { retryStatement } from './retry-transaction.ts';
import { serverTransaction } from './server-transaction.ts';

export function createPostgresPool(databaseUrl: string): Pool {
  // The client would take any other text for the name of a host or of a database.
  if (!/^(postgres(ql)?:\/\/|socket:|\/)/i.test(databaseUrl)) {
    throw new Error('DATABASE_URL must use the postgres protocol');
  }
  const pool = new Pool({
    connectionString: databaseUrl,
    types: { getTypeParser: (type, format) => postgresParsers[type] ?? types.getTypeParser(type, format) },
  });
  // A broken connection reports here, idle or not; without a listener on both, the process would end. The
  // statements on it fail by themselves, and the pool opens another one.
  pool.on('connect', (client) =>
    client.on('error', (error) => console.warn(`Lost a PostgreSQL connection: ${error.message}`)),
  );
  pool.on('error', () => {});
  return pool;
}

class PostgresStatements implements DatabaseTransaction {
  readonly kind = 'postgres';
  readonly #client: Pool | PoolClient;

  constructor(client: Pool | PoolClient) {
    this.#client = client;
  }

  async query<Row extends object>(text: string, params: readonly SqlValue[] = []): Promise<QueryResult<Row>> {
    const { rows, rowCount } = await this.#client.query<Row>(text, postgresParams(params));
    return rowCount === null ? { rows } : { rows, affectedRows: rowCount };
  }

  async exec(text: string): Promise<void> {
    await this.#client.query(text);
  }
}

export class PostgresDatabase extends PostgresStatements implements Database {
  readonly #pool: Pool;

  constructor(pool: Pool) {
    super(pool);
    this.#pool = pool;
  }

  override query<Row extends object>(text: string, params?: readonly SqlValue[]): Promise<QueryResult<Row>> {
    return retryStatement(() => super.query<Row>(text, params));
  }

  async transaction<Result>(
    callback: (transaction: DatabaseTransaction) => Promise<Result>,
  ): Promise<Result> {
    const client = await this.#pool.connect();
    return serverTransaction(new PostgresStatements(client), callback, (broken) => client.release(broken));
  }

  close(): Promise<void> {
    return this.#pool.end();
  }
}
