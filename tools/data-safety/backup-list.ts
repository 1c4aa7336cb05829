import { readdir, readFile, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { z } from 'zod';
import type { BackupRecord } from '../../shared/data-safety/data-bridge.ts';
import { instantSchema } from '../../shared/ids.ts';
import { BACKUP_KIND, sourceSchema } from './backup-manifest.ts';
import { directoryBackupName, PRE_RESTORE_PREFIX, packageName } from './backup-names.ts';
import { readInstallationMark } from './installation.ts';

const packageSchema = z.object({
  kind: z.literal(BACKUP_KIND),
  version: z.literal(2),
  createdAt: instantSchema,
  source: sourceSchema,
  installation: z.string().optional().catch(undefined),
});

const directorySchema = z.object({
  kind: z.literal(BACKUP_KIND),
  version: z.literal(1),
  createdAt: instantSchema,
  bytes: z.coerce.number(),
  source: sourceSchema,
});

/** The backups in some folders. */
export class BackupList {
  readonly #dataRoot: string;
  readonly #ownFolders: string[];
  /** By the file's path and time: the page asks every 30 s, and a manifest lists every file of its package. */
  readonly #known = new Map<string, BackupRecord>();

  constructor(dataRoot: string, defaultDirectory: string) {
    this.#dataRoot = dataRoot;
    this.#ownFolders = [resolve(defaultDirectory), join(dataRoot, 'backup')];
  }

  /**
   * The newest first, and last those of the future: they were made while the clock was wrong, and must neither stand for
   * those of all days until then nor drive them out. A folder or record that can't be read counts as none.
   */
  async read(folders: readonly string[], now: Date): Promise<BackupRecord[]> {
    const records: BackupRecord[] = [];
    for (const folder of new Set(folders.map((path) => resolve(path)))) {
      for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
        const path = join(folder, entry.name);
        const isDirectoryBackup = entry.isDirectory() && directoryBackupName.test(entry.name);
        const isPackage = entry.isFile() && packageName.test(entry.name);
        if (!isDirectoryBackup && !isPackage) continue;
        const record = isPackage
          ? this.#readPackage(path, entry.name)
          : this.#readDirectoryBackup(path, entry.name);
        records.push(...(await record.then((found) => [found]).catch(() => [])));
      }
    }
    const isOfFuture = ({ createdAt }: BackupRecord) => Number(createdAt > now.toISOString());
    return records.sort((a, b) => isOfFuture(a) - isOfFuture(b) || b.createdAt.localeCompare(a.createdAt));
  }

  async #readPackage(path: string, name: string): Promise<BackupRecord> {
    const { size: bytes } = await stat(path);
    const manifest = `${path}.json`;
    const key = `${path} ${bytes} ${(await stat(manifest)).mtimeMs}`;
    const known = this.#known.get(key);
    if (known) return known;
    const content = packageSchema.parse(JSON.parse(await readFile(manifest, 'utf8')));
    const { createdAt, source, installation } = content;
    const preRestore = name.startsWith(PRE_RESTORE_PREFIX);
    const origin = await this.#originOf(path, installation);
    const record = { name, path, createdAt, bytes, source, legacy: false, preRestore, origin };
    this.#known.set(key, record);
    return record;
  }

  async #readDirectoryBackup(path: string, name: string): Promise<BackupRecord> {
    const text = await readFile(join(path, 'backup.json'), 'utf8');
    const { createdAt, bytes, source } = directorySchema.parse(JSON.parse(text));
    const origin = await this.#originOf(path);
    return { name, path, createdAt, bytes, source, legacy: true, preRestore: false, origin };
  }

  /** What does not say who made it is our own where only this program puts backups. */
  async #originOf(path: string, installation?: string): Promise<BackupRecord['origin']> {
    if (installation === undefined) return this.#ownFolders.includes(dirname(path)) ? 'own' : 'unknown';
    return installation === (await readInstallationMark(this.#dataRoot)) ? 'own' : 'other';
  }
}

/** This installation's packages that the user's number of kept backups does not cover. */
export function surplusPackages(
  records: readonly BackupRecord[],
  settings: { directory: string; retention: number },
): BackupRecord[] {
  const own = records.filter(
    ({ legacy, preRestore, origin, path }) =>
      !legacy && !preRestore && origin === 'own' && dirname(path) === resolve(settings.directory),
  );
  return own.slice(settings.retention);
}
