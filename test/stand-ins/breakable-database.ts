import type { Database, DatabaseTransaction } from '../../server/db/engine/database.ts';

/** The same data over a connection that can break. */
export class BreakableDatabase implements Database {
  readonly kind: Database['kind'];
  isBroken = false;
  /** Breaks it for some statements only. */
  fails: (statement: string) => boolean = () => false;
  requests = 0;
  readonly #database: Database;

  constructor(database: Database) {
    this.kind = database.kind;
    this.#database = database;
  }

  query: DatabaseTransaction['query'] = (text, params) =>
    this.#ask(() => this.#database.query(text, params), text);
  exec = (text: string) => this.#ask(() => this.#database.exec(text), text);
  transaction: Database['transaction'] = (callback) => this.#ask(() => this.#database.transaction(callback));
  close = () => Promise.resolve();

  async #ask<Result>(request: () => Promise<Result>, statement = ''): Promise<Result> {
    this.requests++;
    if (this.isBroken || this.fails(statement)) throw new Error('Connection refused');
    return request();
  }
}
