import { existsSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { writeFileAtomically } from '../tools/files/atomic-file.ts';

export const USER_DATA_FOLDER = 'Ostrel';

export interface ProgramPlace {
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

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
