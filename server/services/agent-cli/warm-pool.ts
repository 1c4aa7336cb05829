import type { Clock } from '../../../tools/clock.ts';
import type { CliWorker } from './cli-worker.ts';
import type { CliChoice } from './protocol.ts';

/** Of all models together, those that are still starting included. */
const WARM_TARGET = 2;
/** The agent says nothing when it is ready. */
const WARM_READY_MS = 2500;
const IDLE_MS = 30 * 60_000;

interface Pooled {
  key: string;
  worker?: CliWorker;
  isReady?: true;
}

/** Agents that were started ahead, since a start takes longer than an answer. */
export class WarmPool {
  readonly #start: (choice: CliChoice) => Promise<CliWorker>;
  readonly #clock: Clock;
  /** The oldest first. */
  #agents: Pooled[] = [];

  constructor(start: (choice: CliChoice) => Promise<CliWorker>, clock: Clock) {
    this.#start = start;
    this.#clock = clock;
  }

  /** An agent of this model and effort, for one request; whoever takes it ends it. */
  take(choice: CliChoice): CliWorker | undefined {
    this.#dropEnded();
    const found = this.#agents.find(({ key, isReady }) => isReady && key === keyOf(choice));
    if (found) this.#remove(found);
    return found?.worker;
  }

  /** Starts one more if there is room. What fails here is left for the next request to tell. */
  async fill(choice: CliChoice): Promise<void> {
    this.#dropEnded();
    if (this.#agents.length >= WARM_TARGET) return;
    const agent: Pooled = { key: keyOf(choice) };
    this.#agents.push(agent);
    try {
      const worker = await this.#start(choice);
      agent.worker = worker;
      // The pool may have been closed meanwhile.
      if (!this.#agents.includes(agent)) return worker.end();
      await new Promise<void>((resolve) => this.#clock.after(WARM_READY_MS, resolve));
      agent.isReady = true;
      this.#clock.after(IDLE_MS, () => {
        if (this.#remove(agent)) worker.end();
      });
    } catch {
      this.#remove(agent);
    }
  }

  close(): void {
    for (const { worker } of this.#agents) worker?.end();
    this.#agents = [];
  }

  #dropEnded(): void {
    this.#agents = this.#agents.filter(({ worker }) => !worker?.isClosed);
  }

  #remove(agent: Pooled): boolean {
    const { length } = this.#agents;
    this.#agents = this.#agents.filter((other) => other !== agent);
    return this.#agents.length < length;
  }
}

function keyOf({ model, effort }: CliChoice): string {
  return `${model}|${effort}`;
}
