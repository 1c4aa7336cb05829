import { randomUUID } from 'node:crypto';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { hasErrorCode } from '../../../tools/error-code.ts';
import { writeFileAtomically } from '../../../tools/files/atomic-file.ts';
import type { MediaContent } from '../../providers/channel-provider.ts';

/** The attachments of the send queue, each in a file of its own: the queue's file is written at every step of a send. */
export class QueueAttachments {
  readonly #folder: string;
  readonly #names = new Map<MediaContent, string>();

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** The name of its file, once it has one. */
  nameOf(command: MediaContent): string | undefined {
    return this.#names.get(command);
  }

  async store(command: MediaContent): Promise<void> {
    if (this.#names.has(command)) return;
    const name = randomUUID();
    await writeFileAtomically(join(this.#folder, name), command.buffer);
    this.#names.set(command, name);
  }

  /** Gives the command its attachment back. That one is empty when the file has gone, as after a virus scan. */
  async restore(command: Omit<MediaContent, 'buffer'>, name: string): Promise<MediaContent> {
    const buffer = await readFile(join(this.#folder, name)).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return Buffer.alloc(0);
      throw error;
    });
    const restored = { ...command, buffer };
    this.#names.set(restored, name);
    return restored;
  }

  /** Removes the files of all others. */
  async keepOnly(commands: readonly MediaContent[]): Promise<void> {
    const kept = new Set(commands);
    for (const [command, name] of [...this.#names]) {
      if (kept.has(command)) continue;
      this.#names.delete(command);
      await this.#remove(name);
    }
  }

  /** Removes what a killed process has left; to be called before anything is stored. */
  async removeUnknown(): Promise<void> {
    const known = new Set(this.#names.values());
    for (const name of await readdir(this.#folder).catch(() => [])) {
      if (!known.has(name)) await this.#remove(name);
    }
  }

  /** One that stays goes with the next start. */
  async #remove(name: string): Promise<void> {
    await rm(join(this.#folder, name), { force: true }).catch(() => {});
  }
}
