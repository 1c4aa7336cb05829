import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { type DatabaseServer, freePort, runProgram, serverFolder, startServer } from './server-process.ts';

/**
 * A MariaDB server of its own, gone after the run. Its character set stays at the default,
 * which shows every table that does not name its own.
 */
export async function startMariadb(): Promise<DatabaseServer> {
  const folder = serverFolder('mariadb');
  const data = ['--no-defaults', `--datadir=${join(folder, 'data')}`, '--innodb-log-file-size=16M'];
  const port = await freePort();
  await runProgram('mariadb-install-db', [
    ...data,
    '--auth-root-authentication-method=normal',
    '--skip-test-db',
  ]);
  const args = [
    ...data,
    '--bind-address=127.0.0.1',
    `--port=${port}`,
    `--socket=${join(folder, 'socket')}`,
    '--innodb-flush-log-at-trx-commit=0',
    '--max-connections=300',
  ];
  const stop = await startServer({ folder, name: 'mariadbd', args, port });
  return { url: `mysql://root@127.0.0.1:${port}/mysql`, stop };
}

export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const server = await startMariadb();
  project.provide('mariadb', server.url);
  return server.stop;
}
