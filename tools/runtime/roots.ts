import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';

/** The folder of the installed application, with `package.json` and `resources`. */
export const applicationRoot = folderWithPackage(import.meta.dirname);

/** The data root of this process: `.env`, `.data` and `backup` lie in it. The shell asks `dataRoot` instead. */
export const projectRoot = dataRoot();

/**
 * The data root that an environment names. The shell chooses it and hands it down; a server started by hand works
 * in the application's folder, whatever folder it was started from.
 */
export function dataRoot(environment: NodeJS.ProcessEnv = process.env): string {
  return resolve(environment.VORN_DATA_ROOT || process.env.VORN_DATA_ROOT || applicationRoot);
}

/** Sources and bundled builds lie at different depths below the root. */
function folderWithPackage(start: string): string {
  let folder = start;
  while (!existsSync(join(folder, 'package.json'))) {
    if (folder === dirname(folder)) throw new Error(`No package.json above ${start}`);
    folder = dirname(folder);
  }
  return folder;
}
