import { once } from 'node:events';
import { forkScript } from './own-script.ts';

export interface JobOrder {
  script: string;
  job: unknown;
  /** In bytes, for all that the process has. */
  memoryLimit: number;
}

export type JobAnswer = { result: unknown } | { failure: { message: string; code: unknown } };
/** Comes before the answer: the process is there and begins its work. */
export const JOB_BEGINS = 'begins';

/** Twice what the largest pictures and scanned pages need. */
const MEMORY_LIMIT = 1.5 * 1024 ** 3;

/**
 * What a worker script answers to its `workerData`, in a process of its own: work that breaks down, takes all memory or
 * never comes to an end takes nothing along. The limit is for the work: a busy machine may take long to start a process.
 * The process is gone when this settles, and never outlives ours.
 */
export async function runJob<Result>(
  script: URL,
  job: unknown,
  limitMs: number,
  memoryLimit = MEMORY_LIMIT,
): Promise<Result> {
  const child = forkScript(new URL('./child-job-host.ts', import.meta.url), [], {
    serialization: 'advanced',
    // What libraries write about a strange file helps nobody.
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  const answered = Promise.withResolvers<JobAnswer>();
  child.on('error', answered.reject);
  const ended = once(child, 'exit').catch(() => {});
  ended.then(() => answered.reject(new Error('The process ended before its work')));
  child.on('message', (message: JobAnswer | typeof JOB_BEGINS) => {
    if (message !== JOB_BEGINS) return answered.resolve(message);
    const limit = AbortSignal.timeout(limitMs);
    limit.addEventListener('abort', () => answered.reject(limit.reason));
  });
  // A process that has gone by then tells so itself.
  child.send({ script: script.href, job, memoryLimit } satisfies JobOrder, () => {});
  try {
    const answer = await answered.promise;
    if ('failure' in answer) throw Object.assign(new Error(answer.failure.message), answer.failure);
    return answer.result as Result;
  } finally {
    child.kill('SIGKILL');
    await ended;
  }
}
