import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { type DatabaseServer, freePort, runProgram, serverFolder, startServer } from './server-process.ts';

/** A PostgreSQL server of its own, gone after the run. Durability is off: nothing outlives the run. */
export async function startPostgres(): Promise<DatabaseServer> {
  const folder = serverFolder('postgres');
  const data = join(folder, 'data');
  const port = await freePort();
  await runProgram('initdb', [
    '-D',
    data,
    '-U',
    'test',
    '-E',
    'UTF8',
    '--no-locale',
    '--auth=trust',
    '--no-sync',
  ]);
  const args = [
    '-D',
    data,
    '-p',
    `${port}`,
    '-k',
    folder,
    '-h',
    '127.0.0.1',
    '-F',
    '-c',
    'max_connections=300',
  ];
  const stop = await startServer({ folder, name: 'postgres', args, port });
  return { url: `postgres://test@127.0.0.1:${port}/postgres`, stop };
}

export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const server = await startPostgres();
  project.provide('postgres', server.url);
  return server.stop;
}
