import { createPool, type ResultSetHeader, type RowDataPacket } from 'mysql2';
import type { Pool, PoolConnection } from 'mysql2/promise';
import type { Database, DatabaseTransaction, QueryResult } from './database.ts';
import { instantText } from './database-timestamp.ts';
import { compileMysqlQuery } from './mysql-dialect.ts';
import type { SqlValue } from './parameter-values.ts';
import { retryStatement } from './retry-transaction.ts';
import { serverTransaction } from './server-transaction.ts';

// `||` joins texts, times are UTC, values that do not fit are refused, and MySQL and MariaDB check alike. The
// list must never hold NO_BACKSLASH_ESCAPES: the client escapes values with backslashes.
const sessionSetup = `SET SESSION time_zone = '+00:00', sql_mode = 'PIPES_AS_CONCAT,ONLY_FULL_GROUP_BY,\
STRICT_TRANS_TABLES,NO_ZERO_IN_DATE,NO_ZERO_DATE,ERROR_FOR_DIVISION_BY_ZERO,NO_ENGINE_SUBSTITUTION'`;

export function createMysqlPool(databaseUrl: string): Pool {
  const url = new URL(databaseUrl);
  if (url.protocol !== 'mysql:') throw new Error('DATABASE_URL must use the mysql protocol');
  const database = decodeURIComponent(url.pathname.slice(1));
  if (!database) throw new Error('DATABASE_URL must include a MySQL database name');
  const tls = (url.searchParams.get('ssl-mode') ?? 'disabled').toUpperCase() !== 'DISABLED';
  const pool = createPool({
    host: url.hostname.replace(/^\[|\]$/g, ''),
    port: Number(url.port || 3306),
    user: decodeURIComponent(url.username),
    password: decodeURIComponent(url.password),
    database,
    ...(tls && { ssl: {} }),
    connectionLimit: 10,
    // The collation utf8mb4_bin also sets the character set utf8mb4, and keeps 'A' and 'a' apart where no
    // column is.
    charset: 'utf8mb4_bin',
    timezone: 'Z',
    dateStrings: true,
    supportBigNumbers: true,
    bigNumberStrings: true,
    typeCast(field, next) {
      if (field.type !== 'DATETIME' && field.type !== 'TIMESTAMP') return next();
      const text = field.string();
      return text && instantText(text);
    },
  });
  pool.on('connection', (connection) => {
    connection.query(sessionSetup, (error) => {
      if (!error) return;
      // The statement that waits for this connection then fails with words that tell nothing.
      console.warn(`A MySQL connection could not be set up: ${error.message}`);
      connection.destroy();
    });
  });
  return pool.promise();
}

export async function mysqlQuery<Row extends object>(
  client: Pool | PoolConnection,
  text: string,
  params: readonly SqlValue[] = [],
): Promise<QueryResult<Row>> {
  const compiled = compileMysqlQuery(text, params);
  const [answer] = await client.query<RowDataPacket[] | ResultSetHeader>(compiled.text, compiled.params);
  return Array.isArray(answer) ? { rows: answer as Row[] } : { rows: [], affectedRows: answer.affectedRows };
}

class MysqlStatements implements DatabaseTransaction {
  readonly kind = 'mysql';
  readonly #client: Pool | PoolConnection;

  constructor(client: Pool | PoolConnection) {
    this.#client = client;
  }

  query<Row extends object>(text: string, params?: readonly SqlValue[]): Promise<QueryResult<Row>> {
    return mysqlQuery(this.#client, text, params);
  }

  async exec(text: string): Promise<void> {
    await this.#client.query(text);
  }
}

export class MysqlDatabase extends MysqlStatements implements Database {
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
    const connection = await this.#pool.getConnection();
    return serverTransaction(new MysqlStatements(connection), callback, (broken) =>
      broken ? connection.destroy() : connection.release(),
    );
  }

  close(): Promise<void> {
    return this.#pool.end();
  }
}
