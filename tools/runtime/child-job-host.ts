import { Worker } from 'node:worker_threads';
import type { JobAnswer } from './child-job.ts';

// The process of one job: `child-job.ts` starts it. The work has a thread, so that this one hears at any time that the
// process which wants it has gone.

const MEMORY_MB = 1024;

process.once('disconnect', () => process.kill(process.pid, 'SIGKILL'));
process.once('message', ({ script, job }: { script: string; job: unknown }) => {
  const worker = new Worker(new URL(script), {
    workerData: job,
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB },
  });
  worker.once('message', (result) => answer({ result }));
  worker.once('error', (error) => {
    const { message, code } = error as NodeJS.ErrnoException;
    answer({ failure: { message, code } });
  });
  worker.once('exit', () => answer({ failure: { message: 'No answer', code: undefined } }));
});

function answer(answer: JobAnswer): void {
  if (process.connected) process.send?.(answer);
}
