import { randomUUID } from 'node:crypto';
import { linkSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { hasErrorCode } from '../error-code.ts';

const HELD_FILE_LIMIT_MS = 1000;
const HELD_FOLDER_LIMIT_MS = 30_000;
const draftEnding = /\.[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
const newPrivateFile = { flag: 'wx', mode: 0o600, flush: true };

/** Replaces a file as a whole: whatever happens, a reader finds the old content or the new one. */
export async function writeFileAtomically(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const draft = draftOf(path);
  try {
    await writeFile(draft, content, newPrivateFile);
    await renameOver(draft, path);
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    throw error;
  }
  await flushFolder(dirname(path));
}

/** Creates a file that appears with its whole content. False, and nothing changed, when there is one already. */
export function createFileOnce(path: string, content: string): boolean {
  mkdirSync(dirname(path), { recursive: true });
  const draft = draftOf(path);
  try {
    writeFileSync(draft, content, newPrivateFile);
    linkSync(draft, path);
    return true;
  } catch (error) {
    return !hasErrorCode(error, 'EEXIST') && createWithoutLink(path, content);
  } finally {
    rmSync(draft, { force: true });
  }
}

/** USB sticks and some network drives know no links. */
function createWithoutLink(path: string, content: string): boolean {
  try {
    writeFileSync(path, content, newPrivateFile);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false;
    throw error;
  }
}

function draftOf(path: string): string {
  return `${path}.${randomUUID()}.tmp`;
}

/** Whether a file is one that was being written, and whose writer may have been killed. */
export function isDraft(name: string): boolean {
  return draftEnding.test(name);
}

/** Removes what killed writers have left of a file that nobody writes right now. As well as it can. */
export async function removeDrafts(path: string): Promise<void> {
  const folder = dirname(path);
  const names = await readdir(folder).catch(() => []);
  const drafts = names.filter((name) => isDraft(name) && name.replace(draftEnding, '') === basename(path));
  await Promise.all(drafts.map((name) => rm(join(folder, name)).catch(() => {})));
}

/**
 * Windows renames nothing that another program holds. A virus scanner or a backup program lets go of a file in a moment,
 * but looks at a new folder file by file.
 */
export async function renameOver(from: string, to: string): Promise<void> {
  const beganAt = performance.now();
  for (;;) {
    try {
      return await rename(from, to);
    } catch (error) {
      const isHeld = process.platform === 'win32' && hasErrorCode(error, 'EPERM', 'EACCES', 'EBUSY');
      if (!isHeld) throw error;
      const limitMs = (await stat(from)).isDirectory() ? HELD_FOLDER_LIMIT_MS : HELD_FILE_LIMIT_MS;
      if (performance.now() - beganAt > limitMs) throw error;
      await delay(20);
    }
  }
}

/** Puts the rename itself on the disk. Windows and some network drives refuse to flush a folder. */
export async function flushFolder(path: string): Promise<void> {
  const folder = await open(path).catch(() => null);
  await folder?.sync().catch(() => {});
  await folder?.close();
}
