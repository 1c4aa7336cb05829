import { existsSync, statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { BackupRefusal } from '../tools/data-safety/backup-error.ts';
import { DataSafety } from '../tools/data-safety/data-safety.ts';
import { hasErrorCode } from '../tools/error-code.ts';
import { writeFileAtomically } from '../tools/files/atomic-file.ts';
import { acquireInstanceLock, type InstanceLock } from '../tools/runtime/instance-lock.ts';
import { buildChildEnvironment } from './child-environment.ts';

export const USER_DATA_FOLDER = 'Ostrel';

interface ProgramPlace {
  environment: NodeJS.ProcessEnv;
  packaged: boolean;
  applicationRoot: string;
  executable: string;
  userDataFolder: string;
  appDataFolder: string | undefined;
}

/** The folder that this copy of the program works in. */
export function findDataRoot(place: ProgramPlace): string {
  const { environment, packaged, executable, userDataFolder, appDataFolder } = place;
  if (!packaged) return resolve(environment.VORN_DATA_ROOT || place.applicationRoot);
  const folder = dirname(executable);
  // An installed copy never opens a project that happens to lie beside it.
  if (existsSync(join(folder, 'vorn-installed.json'))) {
    return resolve(appDataFolder || dirname(userDataFolder), USER_DATA_FOLDER);
  }
  const base = resolve(environment.PORTABLE_EXECUTABLE_DIR || folder);
  const candidates = [base, dirname(base), dirname(dirname(base))];
  return candidates.find((candidate) => isFolder(join(candidate, '.data'))) ?? base;
}

/** For whoever looks after this computer; the program itself never reads it. */
export async function rememberDataRoot(userDataFolder: string, root: string): Promise<void> {
  await writeFileAtomically(join(userDataFolder, 'data-location.json'), JSON.stringify({ root }));
}

/** Settles an interrupted restore, and keeps every other program off the data root from then on. */
export async function openDataRoot(
  dataRoot: string,
  resolveProxy: (url: string) => Promise<string>,
): Promise<{ environment: NodeJS.ProcessEnv; lock: InstanceLock }> {
  process.env.VORN_DATA_ROOT = dataRoot;
  try {
    await new DataSafety({ dataRoot }).recover();
    for (const folder of ['desktop', 'logs'])
      await mkdir(join(dataRoot, '.data', folder), { recursive: true });
    const environment = await buildChildEnvironment({ dataRoot, environment: process.env, resolveProxy });
    return { environment, lock: await acquireInstanceLock(environment) };
  } catch (error) {
    if (!hasErrorCode(error, 'EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EEXIST', 'ENOSPC')) throw error;
    throw new BackupRefusal(unwritableText(dataRoot));
  }
}

export const unwritableText = (dataRoot: string) =>
  `数据文件夹无法写入：${join(dataRoot, '.data')}。请检查它的权限和磁盘空间，然后重新打开。`;

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
