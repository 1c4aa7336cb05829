import { randomUUID } from 'node:crypto';
import { lstat, mkdtemp, rm, stat, statfs, writeFile } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { hasErrorCode } from '../error-code.ts';
import { writeFileAtomically } from '../files/atomic-file.ts';
import { BackupRefusal } from './backup-error.ts';
import type { DataContext } from './data-context.ts';

/** Stays free on every disk that is written to. */
export const DISK_RESERVE_BYTES = 64 * 1024 * 1024;

/**
 * The beginnings of the folders in which data operations work. They lie in the data root itself, so that every move is
 * a rename on one disk.
 */
export const workPrefixes = {
  /** What a package holds and the data root has in no file. */
  contents: '.backup-work-',
  /** A new package, unpacked to be checked. */
  check: '.backup-check-',
  /** A package or directory backup as it will become live. */
  stage: '.restore-stage-',
  /** The live data with a package merged into it. */
  merge: '.restore-merge-',
  /** The live data while a restore puts the new data in its place. */
  old: '.restore-old-',
  /** What a restore, finished or undone, has left over. */
  replaced: '.restore-replaced-',
  /** New data that was already live when its restore was undone. Stays for support. */
  failed: '.restore-failed-',
};

export function newWorkFolder(dataRoot: string, prefix: string): Promise<string> {
  return mkdtemp(join(dataRoot, prefix));
}

/** Removes a folder of the data root whose name begins like this, and nothing else. */
async function removeWork(dataRoot: string, folder: string, prefix: string): Promise<void> {
  if (!isWorkFolder(dataRoot, folder, prefix)) throw new BackupRefusal('临时目录越界');
  const found = await lstat(folder).catch(nothingIfMissing);
  if (found?.isSymbolicLink()) throw new BackupRefusal('临时目录为链接');
  await rm(folder, { recursive: true, force: true });
}

/** For the end of an operation: what stays behind is removed at the next start. */
export async function clearAway(context: DataContext, folder: string, prefix: string): Promise<void> {
  await removeWork(context.dataRoot, folder, prefix).catch(() => context.log(`left behind: ${prefix}`));
}

export function isWorkFolder(dataRoot: string, folder: string, prefix: string): boolean {
  const path = resolve(folder);
  return dirname(path) === resolve(dataRoot) && basename(path).startsWith(prefix);
}

/** Fails unless files of this size can be written into the folder now. */
export async function writable(folder: string, bytes = 0): Promise<void> {
  if (!(await stat(folder)).isDirectory()) throw new BackupRefusal('目标目录不可写：路径不是文件夹');
  if ((await lstat(folder)).isSymbolicLink()) {
    throw new BackupRefusal('目标目录不可写：请直接选择实际目录');
  }
  const probe = join(folder, `.vorn-write-${randomUUID()}`);
  try {
    await writeFile(probe, '', { flag: 'wx', mode: 0o600 });
  } finally {
    await rm(probe, { force: true });
  }
  if ((await freeBytes(folder)) < bytes + DISK_RESERVE_BYTES) {
    throw new BackupRefusal('磁盘空间不足：需额外预留 64 MB');
  }
}

export async function freeBytes(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
}

/** Whether something has this name, a link included. */
export async function exists(path: string): Promise<boolean> {
  return (await lstat(path).catch(nothingIfMissing)) !== undefined;
}

/** Whether a path is the parent or lies below it. */
export function inside(parent: string, path: string): boolean {
  const way = relative(resolve(parent), resolve(path));
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

export function atomicJson(file: string, value: unknown): Promise<void> {
  return writeFileAtomically(file, JSON.stringify(value, null, 2));
}

export function nothingIfMissing(error: unknown): undefined {
  if (!hasErrorCode(error, 'ENOENT')) throw error;
}
