import type { ReminderRules } from '../../../shared/crm/crm-reminder.ts';
import type { CustomerKind, TaskChange, TaskMetadata } from '../../../shared/crm/crm-workflow.ts';
import { ownTimeZone } from '../../../shared/own-time-zone.ts';
import { LocalRecords } from '../../../tools/files/local-records.ts';
import type { Database } from '../../db/engine/database.ts';

/**
 * What the CRM notes beside its tables: under the id of a conversation, of a client task or of a suggestion, and under
 * "rules" when the owner wants to be reminded.
 */
export interface WorkflowRecord extends Partial<ReminderRules> {
  /** What a person takes the contact for. */
  kind?: CustomerKind;
  /** On the client task, or on the conversation's own next step. */
  task?: TaskMetadata;
}

const CHANGES_KEPT = 100;

/** Keeps the records of all owners in one file. Deleted tasks and conversations leave theirs behind until their account goes. */
export class CrmWorkflowStore {
  readonly #records: LocalRecords<WorkflowRecord>;
  readonly #now: () => Date;
  readonly #listeners: ((owner: string, id: string) => void)[] = [];

  /** Without a path, the records live in memory only. */
  constructor({ path, now = () => new Date() }: { path: string | undefined; now?: () => Date }) {
    this.#records = new LocalRecords(path);
    this.#now = now;
  }

  /** Empty when there is none. */
  async get(owner: string, id: string): Promise<WorkflowRecord> {
    return (await this.#records.all()).get(recordKey(owner, id)) ?? {};
  }

  /** All records of the owner, by the id that `get` takes, each as it is when it is asked for. */
  async ofOwner(owner: string): Promise<(id: string) => WorkflowRecord> {
    await this.#records.all();
    return (id) => this.#records.known(recordKey(owner, id)) ?? {};
  }

  /** Hears of every record that has changed. */
  onChange(listener: (owner: string, id: string) => void): void {
    this.#listeners.push(listener);
  }

  set(owner: string, id: string, record: WorkflowRecord): Promise<void> {
    return this.#change(owner, id, () => record);
  }

  async forget(owner: string, ids: readonly string[]): Promise<void> {
    const gone = new Set(ids.map((id) => recordKey(owner, id)));
    await this.#records.remove((key) => gone.has(key));
    for (const id of ids) this.#tell(owner, id);
  }

  /** Notes what a person takes the contact of a conversation for. */
  classify(owner: string, conversationId: string, kind: CustomerKind): Promise<void> {
    return this.#change(owner, conversationId, (record) => ({ ...record, kind }));
  }

  /** Changes fields of the metadata and notes why; an undefined one is cleared. */
  task(owner: string, id: string, patch: Partial<TaskMetadata>, change: TaskChange): Promise<void> {
    return this.#change(owner, id, (record = {}) => {
      const at = this.#now().toISOString();
      const task = { ...(record.task ?? newTask(owner, at)), ...patch };
      if (change.afterDue !== undefined) task.confirmedDueAt = change.afterDue;
      if (change.action === 'rescheduled' && change.beforeDue !== change.afterDue) task.dueVersion++;
      task.changes = [...task.changes, { ...change, at }].slice(-CHANGES_KEPT);
      return { ...record, task };
    });
  }

  async #change(
    owner: string,
    id: string,
    change: (record: WorkflowRecord | undefined) => WorkflowRecord,
  ): Promise<void> {
    await this.#records.update(recordKey(owner, id), change);
    this.#tell(owner, id);
  }

  #tell(owner: string, id: string): void {
    for (const listener of this.#listeners) listener(owner, id);
  }
}

function recordKey(owner: string, id: string): string {
  return `${owner}:${id}`;
}

function newTask(owner: string, createdAt: string): TaskMetadata {
  return {
    confirmed: true,
    owner,
    timeZone: ownTimeZone(),
    source: '人工设置待办',
    createdAt,
    status: 'pending',
    changes: [],
    dueVersion: 0,
  };
}

const stores = new WeakMap<Database, CrmWorkflowStore>();

/** The one store beside a database. The first call names its file. */
export function crmWorkflow(database: Database, path?: string): CrmWorkflowStore {
  const store = stores.get(database) ?? new CrmWorkflowStore({ path });
  stores.set(database, store);
  return store;
}
