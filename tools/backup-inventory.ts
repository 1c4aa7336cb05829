import { lstat, readdir, realpath, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

export interface InventoryFile {
  /** Relative to the listed folder. */
  name: string;
  size: number;
  /** In ms. */
  modified: number;
}

/** The regular files below a folder, depth first and by name. Anything else but folders is refused. */
export async function inventory(folder: string): Promise<InventoryFile[]> {
  if (!(await lstat(folder)).isDirectory()) throw codedError('BACKUP_SOURCE');
  const files: InventoryFile[] = [];
  async function list(parent: string): Promise<void> {
    for (const entry of (await readdir(join(folder, parent))).sort()) {
      const name = join(parent, entry);
      const found = await lstat(join(folder, name));
      if (found.isSymbolicLink()) throw codedError('BACKUP_SYMLINK');
      if (found.isDirectory()) await list(name);
      else if (found.isFile()) files.push({ name, size: found.size, modified: found.mtimeMs });
      else throw codedError('BACKUP_FILE_TYPE');
    }
  }
  await list('');
  return files;
}

/** Removes a folder that lies directly in the backup folder, and nothing else. */
export async function removeBackupDirectory(backupFolder: string, target: string): Promise<void> {
  const isChild = dirname(resolve(target)) === resolve(backupFolder);
  const isFolder = isChild && (await lstat(target)).isDirectory();
  const isReallyThere = isFolder && dirname(await realpath(target)) === (await realpath(backupFolder));
  if (!isReallyThere) throw new Error(`${basename(target)} is no folder of the backup folder`);
  await rm(target, { recursive: true });
}

export function codedError(code: string): Error {
  return Object.assign(new Error(code), { code });
}
