import { readFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { z } from 'zod';
import { hasErrorCode } from '../error-code.ts';
import { runWindowsScript } from './windows-programs.ts';

const CLOCK_TOLERANCE_MS = 60_000;
const PROCESS_QUERY_LIMIT_MS = 10_000;

const processId = z.number().int().positive().nullable().default(null);
const startTicks = z.string().nullable().default(null);

const lockHolderSchema = z.object({
  launchId: z.string().regex(/^[\w-]+$/),
  pid: processId,
  pidTicks: startTicks,
  apiPid: processId,
  apiPidTicks: startTicks,
  /** A time at which both processes had begun: one that began later only has the id of one of them. */
  startedAt: z.string(),
  bootId: z.string().nullable().default(null),
});

/** Who holds a data root: the shell with its API server, or a server or command alone. */
export type LockHolder = z.infer<typeof lockHolderSchema>;

const damagedLock = lockHolderSchema.parse({ launchId: 'damaged', startedAt: '' });

/** Null without a lock. A damaged one, left by a power cut, is held by nobody. */
export function readHolder(file: string): LockHolder | null {
  try {
    return lockHolderSchema.parse(JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return null;
    if (error instanceof SyntaxError || error instanceof z.ZodError) return damagedLock;
    throw error;
  }
}

export function describeHolder(launchId: string, apiPid: number | null): LockHolder {
  return {
    launchId,
    pid: process.pid,
    pidTicks: ticksAtStart(process.pid),
    apiPid,
    apiPidTicks: apiPid === null ? null : ticksAtStart(apiPid),
    startedAt: new Date().toISOString(),
    bootId: currentBootId(),
  };
}

export async function isRunning(holder: LockHolder): Promise<boolean> {
  return (
    (await isProcessOf(holder, holder.pid, holder.pidTicks)) ||
    (await isProcessOf(holder, holder.apiPid, holder.apiPidTicks))
  );
}

async function isProcessOf(holder: LockHolder, pid: number | null, ticks: string | null): Promise<boolean> {
  if (pid === null || !isAlive(pid)) return false;
  const currentTicks = ticksAtStart(pid);
  if (ticks !== null && currentTicks !== null && ticks !== currentTicks) return false;
  const began = await processStart(pid);
  return began === null ? !hasRestartedSince(holder) : began <= Date.parse(holder.startedAt);
}

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    // Killed, and its parent hasn't taken notice of it yet: in some containers none ever does.
    return linuxProcess(pid)[0] !== 'Z';
  } catch (error) {
    // Any other failure comes from a process that lives but belongs to somebody else.
    return !hasErrorCode(error, 'ESRCH');
  }
}

/**
 * When a process began, as Linux counts it since the boot: no clock moves it. A restarted container gives the ids of
 * the killed processes to others at once.
 */
function ticksAtStart(pid: number): string | null {
  return linuxProcess(pid)[19] ?? null;
}

/** What Linux tells of a process, from its state on; nothing elsewhere. */
function linuxProcess(pid: number): string[] {
  try {
    // The program's name stands before it, in brackets, and may hold blanks.
    const [, values = ''] = /.*\)\s(.*)/s.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? [];
    return values.split(' ');
  } catch {
    return [];
  }
}

/** When a process began, or null where that is not asked or not told. */
async function processStart(pid: number): Promise<number | null> {
  // In a container, a server that was killed has the same id again after the restart.
  if (pid === process.pid) return performance.timeOrigin;
  // Windows gives ids away again soon, and its usual shutdown does not count as one in the computer's uptime.
  return process.platform === 'win32' ? windowsProcessStart(pid) : null;
}

async function windowsProcessStart(pid: number): Promise<number | null> {
  const query = `(Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}').CreationDate.ToUniversalTime().ToString('o')`;
  const answer = await runWindowsScript(query, PROCESS_QUERY_LIMIT_MS).catch(() => '');
  const began = Date.parse(answer.trim());
  return Number.isNaN(began) ? null : began;
}

function hasRestartedSince({ bootId, startedAt }: LockHolder): boolean {
  const current = currentBootId();
  if (bootId !== null && current !== null) return bootId !== current;
  return Date.parse(startedAt) < Date.now() - uptime() * 1000 - CLOCK_TOLERANCE_MS;
}

/** Linux names each boot. Times are no proof there: a suspended virtual machine or a late clock moves them. */
function currentBootId(): string | null {
  try {
    return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
  } catch {
    return null;
  }
}
