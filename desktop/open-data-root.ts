import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { DataSafety } from '../tools/data-safety/data-safety.ts';
import { acquireInstanceLock, type InstanceLock } from '../tools/runtime/instance-lock.ts';
import { buildChildEnvironment } from './child-environment.ts';

/** Settles an interrupted restore, and keeps every other program off the data root from then on. */
export async function openDataRoot(
  dataRoot: string,
  resolveProxy: (url: string) => Promise<string>,
): Promise<{ environment: NodeJS.ProcessEnv; lock: InstanceLock }> {
  process.env.VORN_DATA_ROOT = dataRoot;
  await new DataSafety({ dataRoot }).recover();
  for (const folder of ['desktop', 'logs']) await mkdir(join(dataRoot, '.data', folder), { recursive: true });
  const environment = await buildChildEnvironment({ dataRoot, environment: process.env, resolveProxy });
  return { environment, lock: await acquireInstanceLock(environment) };
}
