import { AsyncLocalStorage } from 'node:async_hooks';
import { fsyncSync } from 'node:fs';
import { chmod } from 'node:fs/promises';
import { setImmediate as immediate } from 'node:timers/promises';
import { PGlite, type Transaction } from '@electric-sql/pglite';
import { NodeFS } from '@electric-sql/pglite/nodefs';
import { hasErrorCode } from '../../../tools/error-code.ts';
import type { Database, DatabaseTransaction, QueryResult } from './database.ts';
import { folderRefusals } from './database-folder.ts';
import { removeUsedJournal } from './embedded-journal.ts';
import { postgresParams, type SqlValue } from './parameter-values.ts';
import { postgresParsers } from './postgres-values.ts';

/** The system's number for a failed write. */
const EIO = 29;

/**
 * By itself the engine leaves it to the operating system when its files reach the disk. A power cut would then take what
 * was stored last, and could leave a database that never opens again.
 */
class FlushedFiles extends NodeFS {
  override async init(...given: Parameters<NodeFS['init']>) {
    // The engine makes files that every user of the computer may read and change. Some drives know no owners.
    await chmod(this.rootDir, 0o700).catch(() => {});
    const { emscriptenOpts } = await super.init(...given);
    emscriptenOpts.preRun?.push((engine) => {
      Object.assign(engine.NODEFS.stream_ops, { fsync: flush });
    });
    // A database can come with somebody else's backup. A library that it names would run with all that this process may do,
    // as soon as it is opened. Our own statements need none.
    const { instantiateWasm } = emscriptenOpts;
    emscriptenOpts.instantiateWasm = (imports: { env: object }, receive: unknown) => {
      Object.assign(imports.env, { _dlopen_js: () => 0 });
      return instantiateWasm(imports, receive);
    };
    return { emscriptenOpts };
  }
}

/** Folders have no descriptor here; they reach the disk with the journal of the file system. */
function flush({ nfd }: { nfd?: number }): number {
  try {
    if (nfd !== undefined) fsyncSync(nfd);
    return 0;
  } catch (error) {
    // Some drives know no such request.
    return hasErrorCode(error, 'EIO', 'ENOSPC', 'EDQUOT') ? EIO : 0;
  }
}

const startParams = [
  ...PGlite.defaultStartParams.filter((parameter) => parameter !== '-F'),
  ...['-c', 'wal_sync_method=fsync'],
  // One statement runs at a time. With the memory that a server gives to each of many, a long chat is sorted on the disk.
  ...['-c', 'work_mem=16MB'],
  // All of them are filled with zeros at each start; ten years of business are read as fast with these.
  ...['-c', 'shared_buffers=32MB'],
];

/**
 * Breaks down when the disk is full as it begins a new file of its journal. Asked once more it would never answer, and
 * hold the whole process: from then on every statement fails with that first error, until the next start.
 */
class Engine extends PGlite {
  readonly breakdown = Promise.withResolvers<Error>();
  #breakdownError: Error | undefined;

  override async execProtocolStream(...request: Parameters<PGlite['execProtocolStream']>) {
    if (this.#breakdownError) throw this.#breakdownError;
    try {
      return await super.execProtocolStream(...request);
    } catch (error) {
      if (error instanceof Error && 'severity' in error && error.severity === 'PANIC') {
        this.#breakdownError = error;
        this.breakdown.resolve(error);
      }
      throw error;
    }
  }
}

const askedWithin =
  'Inside database.transaction(async (transaction) => …) write transaction.query, not database.query, and hand `transaction` to every store that is asked there';

/** Whose statement is next, since the engine serves one at a time. */
class Turns {
  readonly #reads: (() => void)[] = [];
  readonly #transactions: (() => void)[] = [];
  /** The transaction whose callback asks, if one does. */
  readonly #within = new AsyncLocalStorage<{ isOpen: boolean }>();
  #isTaken = false;
  #wasTransaction = false;

  async run<Result>(kind: 'read' | 'transaction', work: () => Promise<Result>): Promise<Result> {
    // It would wait for a transaction that waits for it, and everybody else with them.
    if (this.#within.getStore()?.isOpen) throw new Error(askedWithin);
    if (this.#isTaken) {
      const waiting = kind === 'read' ? this.#reads : this.#transactions;
      await new Promise<void>((resolve) => waiting.push(resolve));
    }
    this.#isTaken = true;
    this.#wasTransaction = kind === 'transaction';
    const turn = { isOpen: kind === 'transaction' };
    try {
      return await this.#within.run(turn, work);
    } finally {
      turn.isOpen = false;
      this.#next();
    }
  }

  /** They take turns: a message doesn't wait for all that a page of customers reads, nor that page for many messages. */
  #next(): void {
    const [first, second] = this.#wasTransaction
      ? [this.#reads, this.#transactions]
      : [this.#transactions, this.#reads];
    const start = first.shift() ?? second.shift();
    if (start) start();
    else this.#isTaken = false;
  }
}

const BUSY_MS = 20;
let heardAt = 0;

/**
 * The engine answers before the process has looked for anything else. Who asks for one thing after another would keep all
 * others out: their requests would not even be read until it is done.
 */
async function letOthersIn(): Promise<void> {
  if (performance.now() - heardAt < BUSY_MS) return;
  // What has arrived meanwhile is read between the two.
  await immediate();
  await immediate();
  heardAt = performance.now();
}

class EmbeddedStatements implements DatabaseTransaction {
  readonly kind = 'embedded';
  readonly #client: PGlite | Transaction;

  constructor(client: PGlite | Transaction) {
    this.#client = client;
  }

  async query<Row extends object>(text: string, params: readonly SqlValue[] = []): Promise<QueryResult<Row>> {
    const { rows } = await this.#client.query<Row>(text, postgresParams(params));
    await letOthersIn();
    return { rows };
  }

  async exec(text: string): Promise<void> {
    await this.#client.exec(text);
    await letOthersIn();
  }
}

/** PostgreSQL inside this process. It serves one statement or one transaction at a time. */
export class EmbeddedDatabase extends EmbeddedStatements implements Database {
  readonly breakdown: Promise<Error>;
  readonly #engine: PGlite;
  readonly #folder: string;
  readonly #turns = new Turns();

  /** Creates or opens the folder; `memory://` keeps the data in memory only. */
  constructor(folder: string) {
    const files = folder === 'memory://' ? {} : { fs: new FlushedFiles(folder), startParams };
    const engine = new Engine(folder, { parsers: postgresParsers, ...files });
    super(engine);
    this.breakdown = engine.breakdown.promise;
    this.#engine = engine;
    this.#folder = folder;
  }

  async ready(): Promise<void> {
    try {
      await this.#engine.waitReady;
    } catch (cause) {
      throw new Error(folderRefusals.damaged, { cause });
    }
  }

  override query<Row extends object>(text: string, params?: readonly SqlValue[]): Promise<QueryResult<Row>> {
    return this.#turns.run('read', () => super.query<Row>(text, params));
  }

  override exec(text: string): Promise<void> {
    return this.#turns.run('read', () => super.exec(text));
  }

  transaction<Result>(callback: (transaction: DatabaseTransaction) => Promise<Result>): Promise<Result> {
    return this.#turns.run('transaction', () =>
      this.#engine.transaction((transaction) => callback(new EmbeddedStatements(transaction))),
    );
  }

  async close(): Promise<void> {
    await this.#engine.close();
    // What can't be removed now is so the next time.
    await removeUsedJournal(this.#folder).catch(() => {});
  }
}
