import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';

/** A program of Windows itself, by its full path: a file of that name elsewhere must not take its place. */
export function windowsProgram(path: string): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', path);
}

/** Runs a script in the script shell of Windows, out of sight, and gives what it prints. */
export async function runWindowsScript(script: string, limitMs: number): Promise<string> {
  const { stdout } = await promisify(execFile)(
    windowsProgram('WindowsPowerShell/v1.0/powershell.exe'),
    ['-NoLogo', '-NoProfile', '-NonInteractive', '-Sta', '-Command', script],
    { windowsHide: true, timeout: limitMs, maxBuffer: 1_048_576 },
  );
  return stdout;
}
