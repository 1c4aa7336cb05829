import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Clock } from '../clock.ts';
import { forkScript } from './own-script.ts';

const FORCE_MS = 3000;
/** So long what a program wrote before its end may take to be read. */
const LAST_WORDS_MS = 3000;
/** What a program under a keeper ends with that can't be started, as in shells. Its error output tells why. */
export const NOT_STARTED = 127;

const running = new Set<ChildProcess>();
process.once('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

/**
 * Starts a program that is not ours, without a shell. Rejects when it can't be started; from then on nothing that becomes
 * of it is an error here. It ends with our process at the latest.
 */
export async function startProgram(
  command: string,
  args: string[],
  { clock, ...options }: { cwd?: string; env: NodeJS.ProcessEnv; clock: Clock },
): Promise<ChildProcessWithoutNullStreams> {
  const child = spawn(command, args, { ...options, windowsHide: true });
  const started = once(child, 'spawn');
  for (const part of [child, child.stdin, child.stdout, child.stderr]) part?.on('error', () => {});
  await started;
  running.add(child);
  child.once('exit', () => {
    running.delete(child);
    // What it has started itself and left behind may hold its output open for ever.
    clock.after(LAST_WORDS_MS, () => {
      for (const output of [child.stdout, child.stderr]) output.destroy();
    });
  });
  return child;
}

/**
 * Starts a program that would not notice our end, under a keeper: it is ended by `disconnect()`, and also when our process
 * is killed. Only its error output is to be had.
 */
export function startKeptProgram(command: string, args: string[], env: NodeJS.ProcessEnv): ChildProcess {
  const keeper = new URL('./program-keeper.ts', import.meta.url);
  return forkScript(keeper, [command, ...args], { env, stdio: ['ignore', 'ignore', 'pipe', 'ipc'] });
}

/** Asks a program to end, and ends it by force when it doesn't. */
export function endProgram(child: ChildProcess, clock: Clock): void {
  child.kill('SIGTERM');
  const callOff = clock.after(FORCE_MS, () => child.kill('SIGKILL'));
  child.once('exit', callOff);
}
