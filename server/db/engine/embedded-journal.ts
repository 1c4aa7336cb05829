import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';

/** In the engine's own file on its last run: how it ended, and where its journal ended. */
const control = { file: 'global/pg_control', state: 16, isShutDown: 1, lastEntry: 32, timeline: 48 };

/** More than the last entry takes, which may reach into the next file. */
const ENTRY_BYTES = 1024n;

/**
 * The engine keeps up to 1 GB of used-up journal files for its next ones, and every backup would carry them along. When
 * it has ended in good order, its next start reads the last entry only; after a crash it needs them all.
 */
export async function removeUsedJournal(folder: string): Promise<void> {
  const record = await readFile(join(folder, control.file));
  if (record.readInt32LE(control.state) !== control.isShutDown) return;
  const timeline = record.readUInt32LE(control.timeline);
  const lastEntry = record.readBigUInt64LE(control.lastEntry);
  const [needed, next] = [lastEntry, lastEntry + ENTRY_BYTES].map((at) => journalFile(timeline, at));

  const journal = join(folder, 'pg_wal');
  const files = (await readdir(journal)).filter((name) => /^[0-9A-F]{24}$/.test(name));
  if (!needed || !files.includes(needed)) return;
  for (const file of files) {
    if (file !== needed && file !== next) await rm(join(journal, file));
  }
}

/** Each file holds 16 MB. */
function journalFile(timeline: number, position: bigint): string {
  return [BigInt(timeline), position >> 32n, (position >> 24n) & 0xffn]
    .map((part) => part.toString(16).toUpperCase().padStart(8, '0'))
    .join('');
}
