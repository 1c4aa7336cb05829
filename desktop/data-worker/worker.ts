import { BackupRefusal, backupError } from '../../tools/data-safety/backup-error.ts';
import { hasErrorCode } from '../../tools/error-code.ts';
import { checkSettings } from './check-settings.ts';
import { merge } from './merge-databases.ts';
import { validate } from './validate-copy.ts';

// Opening a damaged database may take long or end the process, so every job has a process of its own. The one that
// starts it sends one job and gets one answer.

/** Works on the copy of a data root, `target`. A merge adds to it what only another copy has. */
type DataWorkerJob =
  { action: 'validate' | 'settings'; target: string } | { action: 'merge'; target: string; source: string };

export type DataWorkerAnswer =
  { ok: true; result: object } | { ok: false; error: string; code?: string | undefined };

if (import.meta.main) {
  process.once('message', answer);
  // Also when the program itself has ended: nobody waits for the rest then.
  process.once('disconnect', () => process.exit());
}

async function answer(job: DataWorkerJob): Promise<void> {
  process.send?.(await run(job), () => process.disconnect());
}

function resultOf(job: DataWorkerJob): Promise<object> {
  if (job.action === 'merge') return merge(job.target, job.source);
  return job.action === 'settings' ? checkSettings(job.target) : validate(job.target);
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
