import type { Readable } from 'node:stream';
import type { CliStreamOutcome } from './protocol.ts';

const MAX_STDERR = 8000;
/** What an agent prints that is not signed in: nothing, and it ends without an error. */
const NO_ANSWER = '本机 CLI 没有返回任何内容（常见原因：CLI 未登录）';

export interface CliRunResult {
  /** Never blank. */
  text: string;
  /** What the agent says it used, or "". */
  model: string;
  durationMs: number;
}

/** Turns what a run has brought into its result, or fails in words for the user. */
export function resultOf(
  { text, model, failed, error }: CliStreamOutcome,
  run: { stderr: string; failure: string; durationMs: number },
): CliRunResult {
  const stderr = run.stderr.trim();
  if (failed) throw new Error(error || stderr || run.failure);
  if (!text.trim()) throw new Error(stderr || NO_ANSWER);
  return { text, model, durationMs: run.durationMs };
}

export function timeoutError(limitMs: number): Error {
  return new Error(`本机 CLI 执行超过 ${Math.round(limitMs / 1000)} 秒，已停止`);
}

/** The agent's own words may hold the keys that it uses. */
export function redact(text: string): string {
  return text
    .replace(/\bsk-[\w-]{12,}/g, '[REDACTED_API_KEY]')
    .replace(/\b(Bearer|Runner)\s+[\w.-]{16,}/gi, '$1 [REDACTED]');
}

/** Keeps the start of what is written, where the reason of a failure stands. */
export class ErrorOutput {
  text = '';

  constructor(stream: Readable) {
    stream.setEncoding('utf8').on('data', (chunk: string) => {
      if (this.text.length < MAX_STDERR) this.text = (this.text + chunk).slice(0, MAX_STDERR);
    });
  }
}
