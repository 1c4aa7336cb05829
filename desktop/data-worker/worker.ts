import { BackupRefusal, backupError } from '../../tools/data-safety/backup-error.ts';
import { hasErrorCode } from '../../tools/error-code.ts';
import { checkSettings } from './check-settings.ts';
import { keepNumbers } from './document-numbers.ts';
import { merge } from './merge-databases.ts';
import { renewAttachments } from './renew-attachments.ts';
import { validate } from './validate-copy.ts';

// Opening a damaged database may take long or end the process, so every job has a process of its own. The one that
// starts it sends one job, hears of every step, and gets one answer.

/** Works on the copy of a data root, `target`. Some bring it what only another copy has. */
type DataWorkerJob =
  | { action: 'validate' | 'settings' | 'attachments'; target: string }
  | { action: 'merge' | 'numbers'; target: string; source: string };

type DataWorkerAnswer =
  { ok: true; result: object } | { ok: false; error: string; code?: string | undefined };

export type DataWorkerMessage = 'step' | DataWorkerAnswer;

if (import.meta.main) {
  process.once('message', answer);
  // Also when the program itself has ended: nobody waits for the rest then.
  process.once('disconnect', () => process.exit());
}

async function answer(job: DataWorkerJob): Promise<void> {
  tell(await run(job), () => process.disconnect());
}

function tell(message: DataWorkerMessage, onTold = () => {}): void {
  process.send?.(message, onTold);
}

function resultOf(job: DataWorkerJob): Promise<object> {
  const onStep = () => tell('step');
  if (job.action === 'merge') return merge(job.target, job.source, onStep);
  if (job.action === 'numbers') return keepNumbers(job.target, job.source, onStep);
  if (job.action === 'attachments') return renewAttachments(job.target, onStep);
  return job.action === 'settings' ? checkSettings(job.target) : validate(job.target, onStep);
}

async function run(job: DataWorkerJob): Promise<DataWorkerAnswer> {
  try {
    return { ok: true, result: await resultOf(job) };
  } catch (error) {
    const code = error instanceof BackupRefusal ? error.code : undefined;
    if (hasErrorCode(error, 'ENOSPC', '53100')) return { ok: false, error: backupError(error) };
    return { ok: false, error: error instanceof Error ? error.message : String(error), code };
  }
}
