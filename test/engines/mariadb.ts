import { randomUUID } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { checkStatements } from './mysql-8.ts';
import { type DatabaseServer, freePort, runProgram, serverFolder, startServer } from './server-process.ts';

/**
 * A MariaDB server of its own, gone after the run. Its character set stays at the default,
 * which shows every table that does not name its own.
 */
export async function startMariadb(): Promise<DatabaseServer> {
  const folder = serverFolder('mariadb');
  const data = [
    '--no-defaults',
    `--datadir=${join(folder, 'data')}`,
    // In a shared folder, each server that starts deletes the temporary tables of the others.
    `--tmpdir=${folder}`,
    '--innodb-log-file-size=16M',
  ];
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

/** The run fails if it has sent a statement that MySQL 8, which users have, would refuse. */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const server = await startMariadb();
  const statements = join(tmpdir(), `quorvel-statements-${randomUUID()}`);
  writeFileSync(statements, '');
  project.provide('mariadb', server.url);
  project.provide('statements', statements);
  return async () => {
    await server.stop();
    try {
      checkStatements(statements);
    } finally {
      rmSync(statements);
    }
  };
}
