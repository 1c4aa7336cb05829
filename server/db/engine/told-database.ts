import type { Database, DatabaseTransaction, QueryResult } from './database.ts';
import type { SqlValue } from './parameter-values.ts';

/** One statement that wrote. Every text among its values is given: the ids of the rows, or of what they belong to, are among them. */
export interface Write {
  /** Empty when nobody can tell. */
  table: string;
  /** None where it says only whom it leaves out. */
  values: readonly string[];
}

export type CommitListener = (writes: readonly Write[]) => void;

/** Tells of each commit before its writer goes on, so that what was worked out of the rows can follow them. */
export class ToldDatabase implements Database {
  readonly kind: Database['kind'];
  readonly breakdown?: Promise<Error>;
  readonly #database: Database;
  readonly #listeners = new Set<CommitListener>();

  constructor(database: Database) {
    this.#database = database;
    this.kind = database.kind;
    if (database.breakdown) this.breakdown = database.breakdown;
  }

  /** Gives what ends it. */
  onCommit(listener: CommitListener): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  query<Row extends object>(text: string, params?: readonly SqlValue[]): Promise<QueryResult<Row>> {
    return this.#toldAfter(writesOf(text, params), () => this.#database.query<Row>(text, params));
  }

  exec(text: string): Promise<void> {
    return this.#toldAfter(writesOfScript(text), () => this.#database.exec(text));
  }

  transaction<Result>(callback: (transaction: DatabaseTransaction) => Promise<Result>): Promise<Result> {
    // What a callback wrote before it failed is undone, and nobody has to hear of it.
    const writes: Write[] = [];
    return this.#toldAfter(writes, () =>
      this.#database.transaction(async (transaction) => {
        const sent: Write[] = [];
        const result = await callback(tellingTransaction(transaction, sent));
        for (const write of sent) writes.push(write);
        return result;
      }),
    );
  }

  close(): Promise<void> {
    return this.#database.close();
  }

  /** Also after a failure: a connection may be lost just when the server has committed. */
  async #toldAfter<Result>(writes: readonly Write[], work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } finally {
      if (writes.length > 0) for (const listener of this.#listeners) listener(writes);
    }
  }
}

function tellingTransaction(transaction: DatabaseTransaction, writes: Write[]): DatabaseTransaction {
  return {
    kind: transaction.kind,
    query(text, params) {
      writes.push(...writesOf(text, params));
      return transaction.query(text, params);
    },
    exec(text) {
      writes.push(...writesOfScript(text));
      return transaction.exec(text);
    },
  };
}

function writesOf(text: string, params: readonly SqlValue[] = []): Write[] {
  if (/^\s*SELECT\b/i.test(text)) return [];
  const [, table] = /^\s*(?:INSERT (?:IGNORE )?INTO|UPDATE|DELETE FROM)\s+["`]?(\w+)/i.exec(text) ?? [];
  if (!table) return writesOfScript(text);
  const values = leavesSomebodyOut.test(text) ? [] : params.filter((value) => typeof value === 'string');
  return [{ table, values }];
}

/** `id <> $2`: the row that it names is one that stays as it is. */
const leavesSomebodyOut = /id["`]?\s*(?:<>|!=|NOT\s+IN\s*\()\s*\$/i;

function writesOfScript(text: string): Write[] {
  return /\b(?:INSERT|UPDATE|DELETE|TRUNCATE|DROP|ALTER)\b/i.test(text) ? [{ table: '', values: [] }] : [];
}
