import type { ReceptionCore } from './core.ts';
import { processJob } from './processing.ts';

const INTERVAL_MS = 500;
const MOST_RUNS = 4;
const STORE_FAILED = '接待任务存储异常，请检查本地服务';

/** Starts the jobs that are due, the longest waiting first: one for each conversation, and a few at a time. */
export class ReceptionTick {
  readonly #core: ReceptionCore;
  #callOff = () => {};

  constructor(core: ReceptionCore) {
    this.#core = core;
  }

  /** The next look comes only after this one has ended, however long the database takes. */
  start(): void {
    this.#callOff = this.#core.needs.clock.after(INTERVAL_MS, async () => {
      await this.run();
      if (!this.#core.isStopped) this.start();
    });
  }

  stop(): void {
    this.#callOff();
  }

  async run(): Promise<void> {
    const { isHalted, store, running, needs } = this.#core;
    if (isHalted) return;
    try {
      for (const job of await store.dueJobs(needs.clock.now())) {
        if (running.size >= MOST_RUNS) break;
        if (running.has(job.conversationId)) continue;
        const run = processJob(this.#core, job)
          .catch((error) => this.#core.contain(job, error, STORE_FAILED))
          .finally(() => running.delete(job.conversationId));
        running.set(job.conversationId, run);
      }
    } catch (error) {
      this.#core.halt(error, STORE_FAILED);
    }
  }
}
