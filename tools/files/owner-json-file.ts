import { readFile } from 'node:fs/promises';
import { hasErrorCode } from '../error-code.ts';
import { TaskChains } from '../task-chains.ts';
import { removeDrafts, writeFileAtomically } from './atomic-file.ts';

interface OwnerJsonFileOptions<Entry> {
  /** Without a path the entries live in memory only. */
  path: string | undefined;
  /** Checks an owner's entry as the file holds it. */
  parse: (value: unknown) => Entry;
  /** The message that ends the start when the file can't be read. */
  unreadable: string;
  /** What a caller gets when a change can't be written; without it, the system's own error. */
  unwritable?: (cause: unknown) => Error;
}

interface PendingChange<Entry> {
  owner: string;
  change: (entry: Entry | undefined) => Entry | undefined;
  resolve: () => void;
  reject: (reason: unknown) => void;
}

/** Settings by owner in one JSON file. A change counts, also in memory, only once the file holds it. */
export class OwnerJsonFile<Entry> {
  readonly #options: OwnerJsonFileOptions<Entry>;
  readonly #changes = new TaskChains();
  #owners: ReadonlyMap<string, Entry> | null;
  #pending: PendingChange<Entry>[] = [];

  constructor(options: OwnerJsonFileOptions<Entry>) {
    this.#options = options;
    this.#owners = options.path === undefined ? new Map() : null;
  }

  /** To be called once, before anything else. A missing file has no owners. */
  async load(): Promise<void> {
    const { path, parse, unreadable } = this.#options;
    if (path === undefined) return;
    await removeDrafts(path);
    try {
      const owners = Object.entries(ownersOf(JSON.parse(await readFile(path, 'utf8'))));
      this.#owners = new Map(owners.map(([owner, value]) => [owner, parse(value)]));
    } catch (cause) {
      if (!hasErrorCode(cause, 'ENOENT')) throw new Error(unreadable, { cause });
      this.#owners = new Map();
    }
  }

  /** The owner's entry as last written. Callers don't change it. */
  read(owner: string): Entry | undefined {
    return this.#loaded().get(owner);
  }

  /**
   * Replaces the owner's entry by what `change` makes of it; `undefined` removes it. Changes run one after another,
   * each on the result of the one before. What `change` throws reaches the caller, and nothing is written.
   */
  change(owner: string, change: PendingChange<Entry>['change']): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#pending.push({ owner, change, resolve, reject });
    void this.#changes.run('file', () => this.#writePending());
    return promise;
  }

  /** What was asked for during the last write goes into a single one. */
  async #writePending(): Promise<void> {
    let changes = this.#pending.splice(0);
    if (changes.length === 0) return;
    try {
      const owners = new Map(this.#loaded());
      changes = changes.filter((pending) => applyTo(owners, pending));
      if (changes.length > 0) await this.#write(owners);
      this.#owners = owners;
      for (const { resolve } of changes) resolve();
    } catch (error) {
      for (const { reject } of changes) reject(error);
    }
  }

  async #write(owners: ReadonlyMap<string, Entry>): Promise<void> {
    const { path, unwritable } = this.#options;
    if (path === undefined) return;
    const content = JSON.stringify({ version: 1, owners: Object.fromEntries(owners) }, null, 2);
    try {
      await writeFileAtomically(path, content);
    } catch (error) {
      throw unwritable?.(error) ?? error;
    }
  }

  /** A change before `load` would replace the file of all owners by its one entry. */
  #loaded(): ReadonlyMap<string, Entry> {
    if (this.#owners === null) throw new Error(`${this.#options.path} has not been loaded`);
    return this.#owners;
  }
}

/** False for a change that threw: its caller knows, and the others go on without it. */
function applyTo<Entry>(
  owners: Map<string, Entry>,
  { owner, change, reject }: PendingChange<Entry>,
): boolean {
  try {
    const entry = change(structuredClone(owners.get(owner)));
    if (entry === undefined) owners.delete(owner);
    else owners.set(owner, entry);
    return true;
  } catch (error) {
    reject(error);
    return false;
  }
}

function ownersOf(content: unknown): object {
  const { version, owners } = content as { version?: unknown; owners?: unknown };
  if (version !== 1 || typeof owners !== 'object' || owners === null || Array.isArray(owners)) {
    throw new Error('Not a version 1 file of owners');
  }
  return owners;
}
