import { createHash, randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { createFileOnce } from '../files/atomic-file.ts';
import { nothingIfMissing } from './work-folders.ts';

/** Stays with this computer: a package that brought it along would make two installations one. */
export const installationFile = 'config/installation-id';

/**
 * Tells this installation's packages from those that other ones put into the same folder. Whoever copies the whole
 * program to another computer has two installations, so the computer's name is part of it. Undefined before the first
 * package.
 */
export async function readInstallationMark(dataRoot: string): Promise<string | undefined> {
  const id = await readFile(join(dataRoot, '.data', installationFile), 'utf8').catch(nothingIfMissing);
  return id && createHash('sha256').update(`${id} ${hostname()}`).digest('hex');
}

/** For a package of this installation. */
export async function giveInstallationMark(dataRoot: string): Promise<string | undefined> {
  createFileOnce(join(dataRoot, '.data', installationFile), randomUUID());
  return readInstallationMark(dataRoot);
}
