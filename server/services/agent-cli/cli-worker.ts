import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import type { Clock } from '../../../tools/clock.ts';
import { endProgram } from '../../../tools/runtime/foreign-program.ts';
import { CliStream, readLines, requestLine } from './protocol.ts';
import { type CliRunResult, ErrorOutput, resultOf, timeoutError } from './run-result.ts';

export const EARLY_EXIT = '本机 CLI 进程提前退出（常见原因：CLI 未登录）';
/** So long it may take to end by itself, or to tell why it has. */
const GRACE_MS = 300;

/** An agent that was started ahead of its one request. */
export class CliWorker {
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #clock: Clock;
  readonly #stderr: ErrorOutput;
  #onLine: ((line: string) => void) | undefined;
  #onClose: (() => void) | undefined;
  #isClosed = false;

  constructor(child: ChildProcessWithoutNullStreams, clock: Clock) {
    this.#child = child;
    this.#clock = clock;
    this.#stderr = new ErrorOutput(child.stderr);
    readLines(child.stdout, (line) => this.#onLine?.(line));
    child.once('close', () => {
      this.#isClosed = true;
      this.#onClose?.();
    });
  }

  /** Ended, by itself or by us. */
  get isClosed(): boolean {
    return this.#isClosed;
  }

  async answer(prompt: string, limitMs: number): Promise<CliRunResult> {
    const startedAt = this.#clock.now();
    const stream = new CliStream();
    const answered = Promise.withResolvers<void>();
    this.#stderr.text = '';
    this.#onLine = (line) => {
      if (stream.read(line)) answered.resolve();
    };
    this.#onClose = () => answered.reject(new Error(this.#stderr.text.trim() || EARLY_EXIT));
    if (this.#isClosed) this.#onClose();
    const callOff = this.#clock.after(limitMs, () => {
      this.#child.kill('SIGKILL');
      answered.reject(timeoutError(limitMs));
    });
    // The input stays open: its end would end the agent.
    this.#child.stdin.write(requestLine(prompt), (error) => {
      if (!error) return;
      const failure = new Error(`本机 CLI 无法写入：${error.message || '未知错误'}`);
      this.#clock.after(GRACE_MS, () => answered.reject(failure));
    });
    try {
      await answered.promise;
    } finally {
      callOff();
      this.#onLine = undefined;
      this.#onClose = undefined;
    }
    return resultOf(stream.outcome, {
      stderr: this.#stderr.text,
      failure: '本机 CLI 返回失败',
      durationMs: this.#clock.now() - startedAt,
    });
  }

  end(): void {
    this.#isClosed = true;
    this.#child.stdin.end();
    this.#clock.after(GRACE_MS, () => endProgram(this.#child, this.#clock));
  }
}
