import { shanghaiPeriod } from '../../../shared/crm/analytics.ts';
import { chatTime } from '../../db/chat-time.ts';
import type { CustomerRecords } from '../../db/crm/customer-records.ts';
import { overviewRows } from '../../db/crm/overview-rows.ts';
import type { Database } from '../../db/engine/database.ts';
import { type OverviewContext, type OwnerContext, overviewContext } from './crm-overview-context.ts';
import type { CrmWorkflowStore } from './crm-workflow-store.ts';
import { CustomerBook, type CustomerScope } from './customer-book.ts';
import type { CustomerPart } from './customer-part.ts';

export interface BooksNeeds {
  database: Database;
  workflow: CrmWorkflowStore;
  now: () => number;
}

const WEEK_MS = 7 * 86_400_000;
/** The figures of this month and the last, and eight weeks of activity. */
const WEEKS = 9;
/** An open page asks every minute. */
const IDLE_MS = 15 * 60_000;
/** After every time that is asked for. */
const LATEST = '9999';
/** Other processes may write to a database server, and tell nobody. */
const SERVER_LIMIT_MS = 60_000;

/** An owner's customers as they are now. */
export interface OpenBook extends OwnerContext {
  now: number;
  customers: readonly OpenCustomer[];
}

/** One customer, or those who belong together, at this moment. */
export class OpenCustomer {
  readonly now: number;
  readonly #part: CustomerPart;
  readonly #ofOwner: OwnerContext;

  constructor(part: CustomerPart, ofOwner: OwnerContext, now: number) {
    this.now = now;
    this.#part = part;
    this.#ofOwner = ofOwner;
  }

  get keys(): ReadonlySet<string> {
    return this.#part.keys;
  }

  get records(): CustomerRecords {
    return this.#part.records;
  }

  get context(): OverviewContext {
    return this.recall('context', () => overviewContext(this.#ofOwner, this.records));
  }

  /** What `workOut` gives; as long as nothing has changed it, it is only remembered. */
  recall<Value>(name: string, workOut: () => Value): Value {
    return this.#part.recall(name, this.now, workOut);
  }
}

interface KeptBook {
  book: CustomerBook;
  /** The earliest time that anybody asked for. */
  since: string;
  names: string;
  openedAt: number;
  readAt: number;
  renewal?: Promise<void> | undefined;
}

/** The customers of every owner whose pages are open. */
export class CustomerBooks {
  readonly #needs: BooksNeeds;
  readonly #books = new Map<string, KeptBook>();

  constructor(needs: BooksNeeds) {
    this.#needs = needs;
    needs.workflow.onChange((owner, id) => {
      for (const { book } of this.#books.values()) if (book.scope.owner === owner) book.forget(id);
    });
  }

  async open(scope: CustomerScope, since?: string): Promise<OpenBook> {
    const { database, workflow, now } = this.#needs;
    const { owner, accountId } = scope;
    const accountNames = await overviewRows.readAccountNames(database, owner, accountId);
    const ofOwner = { owner, accountNames, workflowOf: await workflow.ofOwner(owner) };
    const kept = this.#keep(scope);
    const usual = new Date(Date.parse(shanghaiPeriod('week', now()).start) - WEEKS * WEEK_MS).toISOString();
    kept.since = [kept.since, usual, since ?? usual].sort()[0] ?? usual;
    await this.#renew(kept);
    const parts = await kept.book.open(kept.since);
    const names = JSON.stringify([...accountNames]);
    if (names !== kept.names) for (const part of parts) part.forget();
    kept.names = names;
    // What a customer has just written is no plan, also while this computer's clock is slow.
    const time = Math.max(now(), chatTime(now()));
    return { ...ofOwner, now: time, customers: parts.map((part) => new OpenCustomer(part, ofOwner, time)) };
  }

  /** Reads all of it anew when it is old; nobody waits for that unless nobody has asked for long. */
  async #renew(kept: KeptBook): Promise<void> {
    const age = this.#needs.now() - kept.readAt;
    if (this.#needs.database.kind === 'embedded' || age < SERVER_LIMIT_MS) return;
    kept.renewal ??= this.#replace(kept).finally(() => {
      kept.renewal = undefined;
    });
    if (age >= 2 * SERVER_LIMIT_MS) await kept.renewal;
    // Whoever asks next tries again.
    else kept.renewal.catch(() => {});
  }

  async #replace(kept: KeptBook): Promise<void> {
    const readAt = this.#needs.now();
    const book = new CustomerBook(this.#needs, kept.book.scope);
    try {
      await book.open(kept.since);
    } catch (error) {
      book.close();
      throw error;
    }
    kept.book.close();
    Object.assign(kept, { book, readAt });
  }

  #keep(scope: CustomerScope): KeptBook {
    const openedAt = this.#needs.now();
    const key = keyOf(scope);
    // Whoever comes back after a pause finds the customers as they were left, and those of one account are begun with all.
    const wanted = [key, keyOf({ ...scope, accountId: null })];
    for (const [other, { book, openedAt: last }] of this.#books) {
      if (openedAt - last < IDLE_MS || wanted.includes(other)) continue;
      book.close();
      this.#books.delete(other);
    }
    const kept = this.#books.get(key) ?? this.#begin(scope, openedAt);
    kept.openedAt = openedAt;
    this.#books.set(key, kept);
    return kept;
  }

  #begin(scope: CustomerScope, time: number): KeptBook {
    const all = scope.accountId === null ? undefined : this.#books.get(keyOf({ ...scope, accountId: null }));
    const book = new CustomerBook(this.#needs, scope, all?.book);
    return { book, since: LATEST, names: '', openedAt: time, readAt: all?.readAt ?? time };
  }
}

const keyOf = ({ owner, accountId }: CustomerScope) => JSON.stringify([owner, accountId]);
