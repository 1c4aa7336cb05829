import { Worker } from 'node:worker_threads';
import { JOB_BEGINS, type JobAnswer, type JobOrder } from './child-job.ts';

// The process of one job: `child-job.ts` starts it. The work has a thread, so that this one hears at any time that the
// process which wants it has gone.

const HEAP_MB = 1024;
const WATCH_MS = 50;

process.once('disconnect', () => process.kill(process.pid, 'SIGKILL'));
process.once('message', ({ script, job, memoryLimit }: JobOrder) => {
  // What libraries unpack lies beside the heap, where no engine limits it.
  setInterval(() => {
    if (process.memoryUsage.rss() > memoryLimit) process.kill(process.pid, 'SIGKILL');
  }, WATCH_MS);
  const worker = new Worker(new URL(script), {
    workerData: job,
    resourceLimits: { maxOldGenerationSizeMb: HEAP_MB },
  });
  worker.once('online', () => answer(JOB_BEGINS));
  worker.once('message', (result) => answer({ result }));
  worker.once('error', (error) => {
    const { message, code } = error as NodeJS.ErrnoException;
    answer({ failure: { message, code } });
  });
  worker.once('exit', () => answer({ failure: { message: 'No answer', code: undefined } }));
});

function answer(answer: JobAnswer | typeof JOB_BEGINS): void {
  if (process.connected) process.send?.(answer);
}
