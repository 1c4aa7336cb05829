import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { writeFileAtomically } from '../../../tools/files/atomic-file.ts';

const STORAGE_KEY = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}(?:\.[a-z0-9]{1,10})?$/;

/** The local copies of attachments: one folder, in which no name comes from outside. */
export class MediaStorageService {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  async initialize(): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
  }

  /** Gives the key under which the copy is found again. */
  async save(bytes: Buffer, fileName: string): Promise<string> {
    const extension = extname(fileName).toLowerCase();
    const storageKey = randomUUID() + (/^\.[a-z0-9]{1,10}$/.test(extension) ? extension : '');
    await this.initialize();
    await writeFileAtomically(this.resolve(storageKey), bytes);
    return storageKey;
  }

  /** Saves a copy for which `note` stores the key. When that says no or fails, nobody would find the copy: it goes again. */
  async keep(
    bytes: Buffer,
    fileName: string,
    note: (storageKey: string) => Promise<boolean>,
  ): Promise<boolean> {
    const storageKey = await this.save(bytes, fileName);
    let isNoted = false;
    try {
      isNoted = await note(storageKey);
    } finally {
      if (!isNoted) await this.remove(storageKey);
    }
    return isNoted;
  }

  /** The file's path. Refuses what is no key, so that none leads out of the folder. */
  resolve(storageKey: string): string {
    if (!STORAGE_KEY.test(storageKey)) throw new Error('Invalid media storage key');
    return join(this.#folder, storageKey);
  }

  async remove(storageKey: string): Promise<void> {
    await rm(this.resolve(storageKey), { force: true });
  }
}
