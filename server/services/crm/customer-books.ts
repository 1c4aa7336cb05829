import { shanghaiPeriod } from '../../../shared/crm/analytics.ts';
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

/** The customers of every owner whose pages are open. */
export class CustomerBooks {
  readonly #needs: BooksNeeds;
  readonly #books = new Map<string, { book: CustomerBook; names: string; openedAt: number }>();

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
    const parts = await kept.book.open(since && since < usual ? since : usual);
    const names = JSON.stringify([...accountNames]);
    if (names !== kept.names) for (const part of parts) part.forget();
    kept.names = names;
    const time = now();
    return { ...ofOwner, now: time, customers: parts.map((part) => new OpenCustomer(part, ofOwner, time)) };
  }

  #keep(scope: CustomerScope) {
    const openedAt = this.#needs.now();
    for (const [key, { book, openedAt: last }] of this.#books) {
      if (openedAt - last < IDLE_MS) continue;
      book.close?.();
      this.#books.delete(key);
    }
    const key = JSON.stringify([scope.owner, scope.accountId]);
    const kept = this.#books.get(key) ?? { book: new CustomerBook(this.#needs, scope), names: '', openedAt };
    kept.openedAt = openedAt;
    this.#books.set(key, kept);
    return kept;
  }
}
