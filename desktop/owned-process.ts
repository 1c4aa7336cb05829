import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { windowsProgram } from '../tools/runtime/windows-programs.ts';
import { shortenLog } from './child-log.ts';
import type { DesktopApp } from './platform/platform.ts';
import type { ShellLog } from './shell-log.ts';

/** The API server ends itself after 30 s. */
const STOP_LIMIT_MS = 32_000;
const HOUR_MS = 60 * 60 * 1000;

/** Starts one of the program's scripts in the data root. What it prints goes to a log of its own. */
export async function spawnNode(
  entry: string,
  name: string,
  needs: { process: ReturnType<DesktopApp['scriptProcess']>; dataRoot: string; log: ShellLog },
): Promise<ChildProcess> {
  const { executable, environment } = needs.process;
  const logFile = join(needs.dataRoot, `.data/logs/${name}.log`);
  await shortenLog(logFile);
  const output = openSync(logFile, 'a', 0o600);
  try {
    const child = spawn(executable, [entry], {
      cwd: needs.dataRoot,
      env: environment,
      stdio: ['ignore', output, output, 'ipc'],
      windowsHide: true,
    });
    await once(child, 'spawn');
    needs.log(`started ${name} pid=${child.pid}`);
    const shortening = setInterval(shortenLog, HOUR_MS, logFile).unref();
    child.once('exit', () => clearInterval(shortening));
    return child;
  } finally {
    closeSync(output);
  }
}

export function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

/** Asks a child to end, and ends it by force when it takes too long. */
export async function stopChild(child: ChildProcess, log: ShellLog): Promise<void> {
  if (hasEnded(child)) return;
  const ended = once(child, 'exit');
  // It may be closing the channel at this moment, which is no failure.
  if (child.connected) child.send('shutdown', () => {});
  else child.kill('SIGTERM');
  const force = setTimeout(() => {
    log(`forcing owned child shutdown pid=${child.pid}`);
    endByForce(child);
  }, STOP_LIMIT_MS);
  await ended;
  clearTimeout(force);
}

function endByForce(child: ChildProcess): void {
  if (process.platform !== 'win32') {
    child.kill('SIGKILL');
    return;
  }
  // On Windows the programs that a process has started outlive it.
  const command = ['/PID', String(child.pid), '/T', '/F'];
  spawn(windowsProgram('taskkill.exe'), command, { windowsHide: true }).on('error', () => child.kill());
}
