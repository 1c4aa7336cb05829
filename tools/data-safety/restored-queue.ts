import { cp, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { sendStateText } from '../../shared/messages/send-state.ts';
import { writeFileAtomically } from '../files/atomic-file.ts';
import { attachAgain, detachAttachments } from '../files/json-attachments.ts';
import { backupError } from './backup-error.ts';
import type { DataContext } from './data-context.ts';
import { nothingIfMissing } from './work-folders.ts';

const config = '.data/config';

/** The sends that waited when a backup was made have left since: a person decides on each instead of the queue. */
export async function holdRestoredSends(root: string): Promise<void> {
  const path = join(root, config, 'send-queue.json');
  const file = await readFile(path).catch(nothingIfMissing);
  if (file === undefined) return;
  const { text, attachments } = detachAttachments(file);
  const { jobs, failed = [], ...rest } = JSON.parse(text);
  const held = jobs.map((job: object) => ({ ...job, state: 'unknown', reason: sendStateText('unknown') }));
  const content = JSON.stringify({ ...rest, jobs: [], failed: [...failed, ...held] });
  await writeFileAtomically(path, attachAgain(content, attachments));
}

/**
 * Brings the queue of the data that is replaced along. The next start takes up what it can read of it: damaged data must
 * not stand in the way of its own repair.
 */
export async function keepReplacedSends({ dataRoot, log }: DataContext, incoming: string): Promise<void> {
  const folder = join(incoming, config, 'replaced-sends');
  // The backup may hold that of an earlier restore.
  await rm(folder, { recursive: true, force: true });
  for (const name of ['send-queue.json', 'send-queue-attachments']) {
    await cp(join(dataRoot, config, name), join(folder, name), { recursive: true })
      .catch(nothingIfMissing)
      .catch((error) => log(`${name} could not be brought along: ${backupError(error)}`));
  }
}
