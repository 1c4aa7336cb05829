import { readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { DataContext } from './data-context.ts';
import { clearAway, nothingIfMissing, workPrefixes } from './work-folders.ts';

const { contents, check, stage, merge, replaced, old } = workPrefixes;
const removable = [contents, check, stage, merge, replaced];
const journalDraft = /^\.restore-journal\.json\..+\.tmp$/;

/** What ended or interrupted operations have left in the data root. */
export async function findLeftovers(dataRoot: string): Promise<string[]> {
  const names = (await readdir(dataRoot).catch(nothingIfMissing)) ?? [];
  return names.filter(
    (name) => [...removable, old].some((prefix) => name.startsWith(prefix)) || journalDraft.test(name),
  );
}

export async function removeLeftovers(context: DataContext, names: readonly string[]): Promise<void> {
  for (const name of names) {
    const path = join(context.dataRoot, name);
    const prefix = removable.find((candidate) => name.startsWith(candidate));
    if (prefix) await clearAway(context, path, prefix);
    // Without its journal, a folder that is not empty may hold the only copy of the data.
    else if (name.startsWith(old)) await rmdir(path).catch(() => {});
    else await rm(path, { force: true }).catch(() => {});
  }
}
