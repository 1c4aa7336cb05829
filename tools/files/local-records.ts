import { readFile } from 'node:fs/promises';
import { hasErrorCode } from '../error-code.ts';
import { TaskChains } from '../task-chains.ts';
import { removeDrafts, writeFileAtomically } from './atomic-file.ts';

/** Records by id in one JSON file, read on first use. A file that can't be read is never overwritten. */
export class LocalRecords<Value> {
  readonly #path: string | undefined;
  readonly #changes = new TaskChains();
  #loading: Promise<void> | undefined;
  #records: ReadonlyMap<string, Value> = new Map();

  /** Without a path the records live in memory only. */
  constructor(path: string | undefined) {
    this.#path = path;
  }

  /** All records, changes asked for before this call included. Callers don't change them. */
  async all(): Promise<ReadonlyMap<string, Value>> {
    await this.#changes.settled('file');
    await this.#load();
    return this.#records;
  }

  /** The record as it is at this moment; whoever asks has waited for `all` before. */
  known(id: string): Value | undefined {
    return this.#records.get(id);
  }

  /** Replaces the record by what `change` makes of it; it counts, also in memory, only once the file holds it. */
  update(id: string, change: (record: Value | undefined) => Value): Promise<void> {
    return this.#changes.run('file', async () => {
      await this.#load();
      const record = change(structuredClone(this.#records.get(id)));
      await this.#write(new Map(this.#records).set(id, record));
    });
  }

  remove(isGone: (id: string, record: Value) => boolean): Promise<void> {
    return this.#changes.run('file', async () => {
      await this.#load();
      const kept = [...this.#records].filter(([id, record]) => !isGone(id, record));
      if (kept.length < this.#records.size) await this.#write(new Map(kept));
    });
  }

  set(id: string, value: Value): Promise<void> {
    return this.update(id, () => value);
  }

  async #write(records: ReadonlyMap<string, Value>): Promise<void> {
    if (this.#path !== undefined) {
      await writeFileAtomically(this.#path, JSON.stringify(Object.fromEntries(records)));
    }
    this.#records = records;
  }

  #load(): Promise<void> {
    this.#loading ??= this.#read();
    return this.#loading;
  }

  async #read(): Promise<void> {
    if (this.#path === undefined) return;
    await removeDrafts(this.#path);
    const text = await readFile(this.#path, 'utf8').catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return '{}';
      throw error;
    });
    const content: unknown = JSON.parse(text);
    if (typeof content !== 'object' || content === null || Array.isArray(content)) {
      throw new Error('本地任务状态文件格式异常');
    }
    this.#records = new Map(Object.entries(content));
  }
}
