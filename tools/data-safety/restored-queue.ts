import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sendStateText } from '../../shared/messages/send-state.ts';
import { writeFileAtomically } from '../files/atomic-file.ts';
import { attachAgain, detachAttachments } from '../files/json-attachments.ts';
import { nothingIfMissing } from './work-folders.ts';

/** The sends that waited when a backup was made have left since: a person decides on each instead of the queue. */
export async function holdRestoredSends(root: string): Promise<void> {
  const path = join(root, '.data/config/send-queue.json');
  const file = await readFile(path).catch(nothingIfMissing);
  if (file === undefined) return;
  const { text, attachments } = detachAttachments(file);
  const { jobs, failed = [], ...rest } = JSON.parse(text);
  const held = jobs.map((job: object) => ({ ...job, state: 'unknown', reason: sendStateText('unknown') }));
  const content = JSON.stringify({ ...rest, jobs: [], failed: [...failed, ...held] });
  await writeFileAtomically(path, attachAgain(content, attachments));
}
