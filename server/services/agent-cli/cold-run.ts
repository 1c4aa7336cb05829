import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import type { Clock } from '../../../tools/clock.ts';
import { endProgram } from '../../../tools/runtime/foreign-program.ts';
import { CliStream, readLines } from './protocol.ts';
import { type CliRunResult, ErrorOutput, resultOf, timeoutError } from './run-result.ts';

interface EndedRun {
  stderr: string;
  code: number | null;
  signal: NodeJS.Signals | null;
  isTimedOut: boolean;
}

/** Gives a started program its whole input and waits for its end, at most for the given time. */
export async function runToEnd(
  child: ChildProcessWithoutNullStreams,
  run: { input?: string; limitMs: number; clock: Clock; onLine: (line: string) => void },
): Promise<EndedRun> {
  let isTimedOut = false;
  const callOff = run.clock.after(run.limitMs, () => {
    isTimedOut = true;
    endProgram(child, run.clock);
  });
  const stderr = new ErrorOutput(child.stderr);
  readLines(child.stdout, run.onLine);
  child.stdin.end(run.input);
  const [code, signal] = await once(child, 'close');
  callOff();
  return { stderr: stderr.text, code, signal, isTimedOut };
}

/** One prompt to an agent that was started for it. */
export async function runCold(
  child: ChildProcessWithoutNullStreams,
  run: { prompt: string; limitMs: number; clock: Clock },
): Promise<CliRunResult> {
  const startedAt = run.clock.now();
  const stream = new CliStream();
  const { stderr, code, signal, isTimedOut } = await runToEnd(child, {
    ...run,
    input: run.prompt,
    onLine: (line) => stream.read(line),
  });
  if (isTimedOut) throw timeoutError(run.limitMs);
  return resultOf(stream.outcome, {
    stderr,
    failure: `本机 CLI 退出码 ${code ?? signal ?? '未知'}`,
    durationMs: run.clock.now() - startedAt,
  });
}
