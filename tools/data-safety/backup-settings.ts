import { readFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { z } from 'zod';
import type { BackupSettings } from '../../shared/data-safety/data-bridge.ts';
import { BackupRefusal } from './backup-error.ts';
import { atomicJson, inside, nothingIfMissing, writable } from './work-folders.ts';

const retention = z.int().min(1).max(100);

/** Where and how many backups are kept. The file stays with this computer: no package holds it. */
export class BackupSettingsFile {
  readonly #dataRoot: string;
  readonly #path: string;
  readonly #schema;

  constructor(dataRoot: string, defaultDirectory: string) {
    this.#dataRoot = dataRoot;
    this.#path = join(dataRoot, '.data/config/backup.json');
    this.#schema = z.looseObject({
      directory: z.string().catch(defaultDirectory),
      // A number that means nothing must not clear every backup away.
      retention: retention.catch(7),
    });
  }

  async read(): Promise<BackupSettings> {
    const text = await readFile(this.#path, 'utf8').catch(nothingIfMissing);
    return this.#schema.parse(JSON.parse(text ?? '{}'));
  }

  async write(input: unknown): Promise<void> {
    const directory = z.string().refine(isAbsolute);
    const { data } = z.object({ directory, retention }).safeParse(input);
    if (!data) throw new BackupRefusal('请填写有效目录与 1–100 份保留数');
    if (inside(join(this.#dataRoot, '.data'), data.directory)) {
      throw new BackupRefusal('备份目录必须位于 .data 以外');
    }
    await writable(data.directory);
    await atomicJson(this.#path, data);
  }
}
