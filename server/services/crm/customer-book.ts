import { bindStores } from '../../db/bind-stores.ts';
import { changedContacts } from '../../db/crm/changed-contacts.ts';
import { customerRecords } from '../../db/crm/customer-records.ts';
import type { Database } from '../../db/engine/database.ts';
import type { Write } from '../../db/engine/told-database.ts';
import { SharedLoad } from '../shared-load.ts';
import { CustomerPart, partsOf } from './customer-part.ts';

/** Whose customers, and on which account; on all of them without one. */
export interface CustomerScope {
  owner: string;
  accountId: string | null;
}

interface BookNeeds {
  database: Database;
  now: () => number;
}

/** So many customers are read at a time: few enough that nobody waits long for their turn. */
const BATCH = 50;
/**
 * Whoever has more statements to look up is faster with all of it anew. Each message takes six, and while a phone's history comes
 * in, thousands may be stored before everybody has been read once.
 */
const MOST_UNPLACED = 20_000;

/** All that lists, figures and the day's work are made of. */
export const watchedTables: ReadonlySet<string> = new Set(
  `contacts customers conversations conversation_analyses conversation_followups messages followup_events
   workbench_client_tasks workbench_documents customer_sales_records customer_sales_revisions`.split(/\s+/),
);

/**
 * An owner's customers as they are stored, kept in memory for lists that are picked and ordered by what has to be worked out
 * for each of them. The database stays the only truth: each commit names the customers whose records have to be read again,
 * and a statement that names nobody has all of them read anew.
 */
export class CustomerBook {
  readonly scope: CustomerScope;
  readonly #needs: BookNeeds;
  readonly #store;
  readonly #load: SharedLoad<string, CustomerPart[]>;
  /** Missing where nobody tells of commits. */
  #endFollowing: (() => void) | undefined;
  #isFollowing = false;
  /** Until this one has begun. */
  #ofAllAccounts: CustomerBook | undefined;
  #isReading = false;
  #since = '';
  #parts = new Set<CustomerPart>();
  /** By the id of everything that somebody may write to. */
  #places = new Map<string, CustomerPart>();
  /** Customers and contacts to be read again. */
  #changed = new Set<string>();
  /** For each statement whose place isn't known, what may be an id in it. */
  #unplaced: string[][] = [];

  /** The book of one account is begun with what the owner's book of all accounts knows, if there is one. */
  constructor(needs: BookNeeds, scope: CustomerScope, ofAllAccounts?: CustomerBook) {
    this.#needs = needs;
    this.scope = scope;
    this.#store = bindStores(needs.database, customerRecords, changedContacts);
    this.#load = new SharedLoad((times) => this.#catchUp(times.toSorted()[0] ?? ''));
    this.#ofAllAccounts = ofAllAccounts;
    this.#endFollowing = needs.database.onCommit?.((writes) => this.#note(writes));
  }

  /** Whoever still asks has everything read anew. */
  close(): void {
    this.#endFollowing?.();
    this.#endFollowing = undefined;
    this.#stopFollowing();
  }

  /** Everybody as they are stored now, with all messages from that time on. */
  async open(since: string): Promise<readonly CustomerPart[]> {
    const isCurrent = this.#changed.size === 0 && this.#unplaced.length === 0 && !this.#isReading;
    return isCurrent && !this.#hasToReadAll(since) ? [...this.#parts] : this.#load.ask(since);
  }

  #hasToReadAll(since: string): boolean {
    return !this.#isFollowing || since < this.#since;
  }

  /** What a person noted beside the database. */
  forget(id: string): void {
    this.#places.get(id)?.forget();
  }

  #note(writes: readonly Write[]): void {
    const ours = writes.filter(({ table }) => table === '' || watchedTables.has(table));
    if (!this.#isFollowing || ours.length === 0) return;
    // Each by itself: one may name a customer, and the next write to many by what they have in common.
    for (const { values } of ours) {
      const parts = values.flatMap((value) => this.#places.get(value) ?? []);
      for (const part of parts) for (const key of part.keys) this.#changed.add(key);
      if (parts.length === 0) this.#unplaced.push(values.filter(mayBeId));
    }
    // Nobody may have asked for long.
    const isTooMuch = this.#unplaced.length > MOST_UNPLACED;
    if (isTooMuch || ours.some(({ table }) => table === '')) this.#stopFollowing();
  }

  #stopFollowing(): void {
    this.#isFollowing = false;
    this.#unplaced = [];
  }

  async #catchUp(since: string): Promise<CustomerPart[]> {
    this.#isReading = true;
    try {
      if (this.#hasToReadAll(since) || !(await this.#place())) await this.#beginAnew(since);
      const changed = [...this.#changed];
      this.#changed.clear();
      await this.#read(changed);
      return [...this.#parts];
    } catch (error) {
      this.#stopFollowing();
      throw error;
    } finally {
      this.#isReading = false;
    }
  }

  /** Finds the customers of what was written; false when a statement named none. */
  async #place(): Promise<boolean> {
    const statements = this.#unplaced;
    this.#unplaced = [];
    const contacts = await this.#store.findChangedContacts([...new Set(statements.flat())]);
    for (const contactId of contacts.values()) if (contactId) this.#changed.add(contactId);
    return statements.every((ids) => ids.some((id) => contacts.has(id)));
  }

  async #beginAnew(since: string): Promise<void> {
    this.#since = since;
    this.#parts = new Set();
    this.#places = new Map();
    this.#changed.clear();
    this.#unplaced = [];
    // What is written from now on is read again afterwards.
    this.#isFollowing = this.#endFollowing !== undefined;
    const { owner, accountId } = this.scope;
    const all = this.#ofAllAccounts;
    this.#ofAllAccounts = undefined;
    if (all) return this.#take(await all.open(since));
    for (const id of await this.#store.listCustomerIds(owner, accountId)) this.#changed.add(id);
  }

  /** Whoever is known on this account alone is the same here; who is known on others, too, is read. */
  #take(customers: readonly CustomerPart[]): void {
    for (const { records, keys } of customers) {
      const rows = [...records.contacts, ...records.facts.events];
      const accounts = new Set(rows.map(({ accountId }) => accountId));
      if (!accounts.has(this.scope.accountId ?? '')) continue;
      if (accounts.size === 1) this.#add(new CustomerPart(records));
      else for (const key of keys) this.#changed.add(key);
    }
  }

  async #read(keys: readonly string[]): Promise<void> {
    const { owner, accountId } = this.scope;
    const window = { since: this.#since, now: this.#needs.now() };
    for (let start = 0; start < keys.length; start += BATCH) {
      const batch = keys.slice(start, start + BATCH);
      const ids = [...new Set(batch.flatMap((key) => [key, ...(this.#places.get(key)?.keys ?? [])]))];
      const records = await this.#store.readCustomerRecords(owner, accountId, ids, window);
      const parts = partsOf(records);
      for (const id of [...ids, ...parts.flatMap((part) => [...part.keys])]) this.#remove(id);
      for (const part of parts) this.#add(part);
    }
  }

  #add(part: CustomerPart): void {
    this.#parts.add(part);
    for (const id of part.ids()) this.#places.set(id, part);
  }

  #remove(id: string): void {
    const part = this.#places.get(id);
    if (!part) return;
    this.#parts.delete(part);
    for (const known of part.ids()) if (this.#places.get(known) === part) this.#places.delete(known);
  }
}

/** Neither a text nor a state. */
const mayBeId = (value: string) => value.length >= 16 && value.length <= 191 && !/\s/.test(value);
