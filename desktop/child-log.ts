import { copyFile, stat, truncate } from 'node:fs/promises';

const MOST_BYTES = 16 * 1024 * 1024;

/** Starts a log anew that has got long, also under a process that goes on writing to its end. The last one is kept. */
export async function shortenLog(path: string): Promise<void> {
  try {
    if ((await stat(path)).size <= MOST_BYTES) return;
    await copyFile(path, path.replace(/\.log$/, '.last.log'));
    await truncate(path);
  } catch {
    // There is none yet, or no room for the copy.
  }
}
