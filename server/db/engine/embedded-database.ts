import { PGlite, type Transaction } from '@electric-sql/pglite';
import type { Database, DatabaseTransaction, QueryResult } from './database.ts';
import { postgresParams, type SqlValue } from './parameter-values.ts';
import { postgresParsers } from './postgres-values.ts';

/**
 * Breaks down when the disk is full as it begins a new file of its journal. Asked once more it would never answer, and
 * hold the whole process: from then on every statement fails with that first error, until the next start.
 */
class Engine extends PGlite {
  #breakdown: unknown;

  override async execProtocolStream(...request: Parameters<PGlite['execProtocolStream']>) {
    if (this.#breakdown) throw this.#breakdown;
    try {
      return await super.execProtocolStream(...request);
    } catch (error) {
      if (error instanceof Error && 'severity' in error && error.severity === 'PANIC')
        this.#breakdown = error;
      throw error;
    }
  }
}

class EmbeddedStatements implements DatabaseTransaction {
  readonly kind = 'embedded';
  readonly #client: PGlite | Transaction;

  constructor(client: PGlite | Transaction) {
    this.#client = client;
  }

  async query<Row extends object>(text: string, params: readonly SqlValue[] = []): Promise<QueryResult<Row>> {
    const { rows } = await this.#client.query<Row>(text, postgresParams(params));
    return { rows };
  }

  async exec(text: string): Promise<void> {
    await this.#client.exec(text);
  }
}

/** PostgreSQL inside this process. It serves one statement or one transaction at a time. */
export class EmbeddedDatabase extends EmbeddedStatements implements Database {
  readonly #engine: PGlite;

  /** Creates or opens the folder; `memory://` keeps the data in memory only. */
  constructor(folder: string) {
    const engine = new Engine(folder, { parsers: postgresParsers });
    super(engine);
    this.#engine = engine;
  }

  ready(): Promise<void> {
    return this.#engine.waitReady;
  }

  transaction<Result>(callback: (transaction: DatabaseTransaction) => Promise<Result>): Promise<Result> {
    return this.#engine.transaction((transaction) => callback(new EmbeddedStatements(transaction)));
  }

  close(): Promise<void> {
    return this.#engine.close();
  }
}
