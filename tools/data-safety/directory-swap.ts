import { randomUUID } from 'node:crypto';
import { mkdir, open, readdir, readFile, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { renameOver } from '../files/atomic-file.ts';
import { BackupRefusal } from './backup-error.ts';
import type { DataContext } from './data-context.ts';
import {
  atomicJson,
  exists,
  isWorkFolder,
  newWorkFolder,
  nothingIfMissing,
  workPrefixes,
} from './work-folders.ts';

// A restore replaces `.data` and `.env` by renames, and a journal tells how far it has come. After a crash or a power
// cut at any moment, `settleSwap` leaves the complete old data or the complete new data, in the same short time
// whatever their size.

const JOURNAL = '.restore-journal.json';

const journalSchema = z.object({
  /** Receives the old data. */
  old: z.string(),
  /** Brings the new data. */
  stage: z.string(),
  hadEnv: z.boolean(),
  /** The new data is completely in place. */
  committed: z.boolean(),
});

type RestoreJournal = z.infer<typeof journalSchema>;

/** Where a test may interrupt a swap. */
export type SwapStep = 'after-old-moved' | 'before-commit';

/** Whether a swap waits to be undone. Until then nothing may use the data root. */
export async function isSwapUnsettled(dataRoot: string): Promise<boolean> {
  return (await readJournal(dataRoot))?.committed === false;
}

/** Makes the `.data` and `.env` of a work folder live. When that fails, the old ones are back. */
export async function swapIn(
  context: DataContext,
  stage: string,
  reach: (step: SwapStep) => Promise<void>,
): Promise<void> {
  const { dataRoot } = context;
  const old = join(dataRoot, workPrefixes.old + randomUUID());
  const [live, former, incoming] = [placesIn(dataRoot), placesIn(old), placesIn(stage)];
  await flushTree(stage);
  await mkdir(live.data, { recursive: true });
  const journal = { old, stage, hadEnv: await exists(live.env), committed: false };
  try {
    await mkdir(old);
    await writeJournal(dataRoot, journal);
    await renameOver(live.data, former.data);
    await reach('after-old-moved');
    await renameOver(incoming.data, live.data);
    if (journal.hadEnv) await renameOver(live.env, former.env);
    if (await exists(incoming.env)) await renameOver(incoming.env, live.env);
    await reach('before-commit');
    await writeJournal(dataRoot, { ...journal, committed: true });
  } catch (error) {
    await settleSwap(context, workPrefixes.replaced);
    throw error;
  }
  await settleSwap(context).catch(() => {
    context.log('restore committed; old-file cleanup deferred to next start');
  });
}

/**
 * Undoes an interrupted swap, or finishes a committed one. Interrupted itself, it is simply run again. New data that
 * was live already is set aside; after a new start it stays there, since somebody may have worked with it.
 */
export async function settleSwap(context: DataContext, asidePrefix = workPrefixes.failed): Promise<void> {
  const { dataRoot } = context;
  const journal = await readJournal(dataRoot);
  if (!journal) return;
  if (journal.committed) {
    const replaced = join(dataRoot, workPrefixes.replaced + randomUUID());
    if (await exists(journal.old)) await renameOver(journal.old, replaced);
  } else {
    await rollBack(dataRoot, journal, asidePrefix);
    context.log('interrupted restore rolled back');
  }
  await rm(join(dataRoot, JOURNAL));
}

async function rollBack(
  dataRoot: string,
  { old, stage, hadEnv }: RestoreJournal,
  asidePrefix: string,
): Promise<void> {
  const [live, former] = [placesIn(dataRoot), placesIn(old)];
  if (await exists(former.data)) {
    if (await exists(live.data)) {
      // A full disk has no room for a new folder. Where the data came from there is one, and it is cleared away.
      const aside = await newWorkFolder(dataRoot, asidePrefix).catch(() => stage);
      await renameOver(live.data, placesIn(aside).data);
    }
    await renameOver(former.data, live.data);
  }
  if (await exists(former.env)) await renameOver(former.env, live.env);
  else if (!hadEnv) await rm(live.env, { force: true });
  // A file manager may have put something of its own there.
  await rmdir(old).catch(() => {});
}

/** Puts what was written onto the disk. A power cut after the swap could otherwise leave empty files. */
async function flushTree(folder: string): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).values();
  async function flushNext(): Promise<void> {
    for (const { parentPath, name } of files) {
      const file = await open(join(parentPath, name), 'r+');
      await file.sync().finally(() => file.close());
    }
  }
  await Promise.all(Array.from({ length: 8 }, flushNext));
}

function placesIn(root: string): { data: string; env: string } {
  return { data: join(root, '.data'), env: join(root, '.env') };
}

function writeJournal(dataRoot: string, journal: RestoreJournal): Promise<void> {
  return atomicJson(join(dataRoot, JOURNAL), journal);
}

async function readJournal(dataRoot: string): Promise<RestoreJournal | undefined> {
  const text = await readFile(join(dataRoot, JOURNAL), 'utf8').catch(nothingIfMissing);
  if (text === undefined) return undefined;
  const { data: journal } = journalSchema.safeParse(JSON.parse(text));
  const isSound =
    journal &&
    isWorkFolder(dataRoot, journal.old, workPrefixes.old) &&
    [workPrefixes.stage, workPrefixes.merge].some((prefix) => isWorkFolder(dataRoot, journal.stage, prefix));
  if (!isSound) throw new BackupRefusal('恢复日志损坏，请保留数据目录联系支持');
  return journal;
}
