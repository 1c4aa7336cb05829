import { constants, copyFile, lstat, mkdir, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { storageFolders } from '../../tools/data-safety/package-contents.ts';
import { exists } from '../../tools/data-safety/work-folders.ts';
import { hasErrorCode } from '../../tools/error-code.ts';
import type { OnStep } from './open-copy.ts';

/** Copies all attachments that the target lacks. They have ids for names, so equal names mean equal files. */
export async function mergeAttachments(
  sourceRoot: string,
  targetRoot: string,
  onStep: OnStep = () => {},
): Promise<void> {
  for (const folder of [storageFolders.MEDIA_STORAGE_PATH, storageFolders.WORKBENCH_IMPORTS_PATH]) {
    const from = join(sourceRoot, folder);
    if (await exists(from)) await addFiles(from, join(targetRoot, folder), onStep);
  }
}

async function addFiles(from: string, to: string, onStep: OnStep): Promise<void> {
  onStep();
  const found = await lstat(from);
  if (found.isSymbolicLink()) throw new Error('附件路径含链接');
  if (!found.isDirectory()) return addFile(from, to);
  await mkdir(to, { recursive: true });
  for (const name of await readdir(from)) await addFiles(join(from, name), join(to, name), onStep);
}

async function addFile(from: string, to: string): Promise<void> {
  try {
    await copyFile(from, to, constants.COPYFILE_EXCL);
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
    const [ours, theirs] = await Promise.all([readFile(to), readFile(from)]);
    if (!ours.equals(theirs)) throw new Error('附件文件名冲突，当前数据未修改');
  }
}
