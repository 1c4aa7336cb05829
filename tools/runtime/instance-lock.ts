import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { createFileOnce, writeFileAtomically } from '../files/atomic-file.ts';
import { describeHolder, isRunning, type LockHolder, readHolder } from './lock-holder.ts';
import { dataRoot } from './roots.ts';
import { type RuntimeMetadata, readRuntime } from './runtime-record.ts';

/** Keeps other processes off the data root. Two of them on one embedded database would lose rows. */
export interface InstanceLock {
  launchId: string;
  /** While the API server lives the root stays locked, also when the shell has been killed. */
  attachApiPid(pid: number): Promise<void>;
  release(): Promise<void>;
  /** For exit handlers. */
  releaseSync(): void;
}

/** Fails with a message that begins "已在运行" while another live process holds the data root. */
export async function acquireInstanceLock(environment?: NodeJS.ProcessEnv): Promise<InstanceLock> {
  const file = lockFile(environment);
  const launchId = randomUUID();
  await take(file, launchId);
  const releaseSync = () => releaseLock(file, launchId);
  return {
    launchId,
    attachApiPid: (pid) => writeFileAtomically(file, JSON.stringify(describeHolder(launchId, pid))),
    release: async () => releaseSync(),
    releaseSync,
  };
}

/** Fails like `acquireInstanceLock`, but takes and changes nothing. */
export async function refuseWhileRunning(environment?: NodeJS.ProcessEnv): Promise<void> {
  await refuseRunningHolder(readHolder(lockFile(environment)));
}

/** The shell's record of the launch that this API server belongs to, or null when it was started on its own. */
export async function inheritedInstance(): Promise<RuntimeMetadata | null> {
  const record = await readRuntime();
  return record !== null && record.launchId === process.env.WORKBENCH_LAUNCH_ID ? record : null;
}

function lockFile(environment?: NodeJS.ProcessEnv): string {
  return join(dataRoot(environment), '.data', 'workbench.lock');
}

async function take(file: string, launchId: string): Promise<void> {
  while (!createFileOnce(file, JSON.stringify(describeHolder(launchId, null)))) {
    const holder = readHolder(file);
    await refuseRunningHolder(holder);
    if (holder !== null) await removeAbandoned(file, holder, launchId);
  }
}

async function refuseRunningHolder(holder: LockHolder | null): Promise<void> {
  if (holder !== null && (await isRunning(holder))) throw new Error(`已在运行（进程 ${holder.pid}）`);
}

/**
 * Several starts may find the same abandoned lock. Only the one that holds the claim on it may remove it: a slower
 * one would remove the lock that a faster one has taken since.
 */
async function removeAbandoned(file: string, abandoned: LockHolder, launchId: string): Promise<void> {
  const claim = `${file}.${abandoned.launchId}`;
  await take(claim, launchId);
  try {
    if (readHolder(file)?.launchId === abandoned.launchId) rmSync(file);
  } finally {
    releaseLock(claim, launchId);
  }
}

/** A lock that can't be removed does no harm once its process has ended. */
function releaseLock(file: string, launchId: string): void {
  try {
    if (readHolder(file)?.launchId === launchId) rmSync(file);
  } catch {}
}
