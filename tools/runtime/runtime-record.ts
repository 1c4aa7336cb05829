import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomically } from '../files/atomic-file.ts';
import { dataRoot } from './roots.ts';

/** The running instance: the shell writes its side before it starts the API server, which adds its own. */
export interface RuntimeMetadata {
  launchId: string;
  /** The process that holds the instance lock. */
  pid: number;
  requestedApiPort?: number;
  requestedWebPort?: number;
  webPort?: number;
  webOrigin?: string;
  startedAt?: string;
  apiPid?: number;
  apiPort?: number;
}

export async function writeRuntime(record: RuntimeMetadata, environment?: NodeJS.ProcessEnv): Promise<void> {
  await writeFileAtomically(runtimeFile(environment), JSON.stringify(record, null, 2));
}

export async function readRuntime(environment?: NodeJS.ProcessEnv): Promise<RuntimeMetadata | null> {
  return readRuntimeSync(environment);
}

/** Null when the record is missing or can't be read. */
export function readRuntimeSync(environment?: NodeJS.ProcessEnv): RuntimeMetadata | null {
  try {
    const record: unknown = JSON.parse(readFileSync(runtimeFile(environment), 'utf8'));
    return isRuntimeMetadata(record) ? record : null;
  } catch {
    return null;
  }
}

function isRuntimeMetadata(record: unknown): record is RuntimeMetadata {
  return typeof record === 'object' && record !== null && 'launchId' in record && 'pid' in record;
}

function runtimeFile(environment?: NodeJS.ProcessEnv): string {
  return join(dataRoot(environment), '.data', 'runtime.json');
}
