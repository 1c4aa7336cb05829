import type { DatabaseTransaction, QueryResult } from './database.ts';
import type { SqlValue } from './parameter-values.ts';

/**
 * Runs the callback between BEGIN and COMMIT on one connection, and gives the connection back in every case.
 */
export async function serverTransaction<Result>(
  connection: DatabaseTransaction,
  callback: (transaction: DatabaseTransaction) => Promise<Result>,
  release: (broken: boolean) => void,
): Promise<Result> {
  const statements = new TransactionStatements(connection);
  let broken = false;
  try {
    await connection.exec('BEGIN');
    const result = await callback(statements);
    await statements.end();
    await connection.exec('COMMIT');
    return result;
  } catch (error) {
    await statements.end().catch(() => {});
    await connection.exec('ROLLBACK').catch(() => {
      broken = true;
    });
    throw error;
  } finally {
    release(broken);
  }
}

/**
 * One statement after the other, and none after one has failed: MySQL ends the whole transaction on a
 * deadlock and would commit the rest at once. None after the end either: the connection may already serve
 * somebody else.
 */
class TransactionStatements implements DatabaseTransaction {
  readonly kind: DatabaseTransaction['kind'];
  readonly #connection: DatabaseTransaction;
  #last: Promise<unknown> = Promise.resolve();
  #ended = false;

  constructor(connection: DatabaseTransaction) {
    this.kind = connection.kind;
    this.#connection = connection;
  }

  query<Row extends object>(text: string, params?: readonly SqlValue[]): Promise<QueryResult<Row>> {
    return this.#next(() => this.#connection.query<Row>(text, params));
  }

  exec(text: string): Promise<void> {
    return this.#next(() => this.#connection.exec(text));
  }

  /** Waits for the statements under way, and fails if any statement has failed. */
  async end(): Promise<void> {
    this.#ended = true;
    await this.#last;
  }

  #next<Answer>(statement: () => Promise<Answer>): Promise<Answer> {
    if (this.#ended) return Promise.reject(new Error('The transaction has ended'));
    const answer = this.#last.then(statement);
    this.#last = answer;
    return answer;
  }
}
