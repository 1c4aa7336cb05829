import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Clock } from '../clock.ts';

const FORCE_MS = 3000;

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
  options: { cwd?: string; env: NodeJS.ProcessEnv },
): Promise<ChildProcessWithoutNullStreams> {
  const child = spawn(command, args, { ...options, windowsHide: true });
  const started = once(child, 'spawn');
  for (const part of [child, child.stdin, child.stdout, child.stderr]) part?.on('error', () => {});
  await started;
  running.add(child);
  child.once('exit', () => running.delete(child));
  return child;
}

/** Asks a program to end, and ends it by force when it doesn't. */
export function endProgram(child: ChildProcess, clock: Clock): void {
  child.kill('SIGTERM');
  const callOff = clock.after(FORCE_MS, () => child.kill('SIGKILL'));
  child.once('exit', callOff);
}
