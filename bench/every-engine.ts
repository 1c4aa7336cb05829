import { createDatabase, type Database } from '../server/db/engine/database.ts';
import { startMariadb } from '../test/engines/mariadb.ts';
import { startPostgres } from '../test/engines/postgres.ts';
import { findProgram } from '../test/engines/programs.ts';
import type { DatabaseServer } from '../test/engines/server-process.ts';

type Measurement = (engine: string, open: (name: string) => Promise<Database>) => Promise<void>;

/** Measures on each engine that this machine has. `open` gives a new, empty database. */
export async function onEveryEngine(measure: Measurement): Promise<void> {
  await measure('embedded', () =>
    createDatabase({ databaseClient: 'embedded', embeddedDbPath: 'memory://' }),
  );
  if (findProgram('postgres')) await onServer('postgres', await startPostgres(), measure);
  if (findProgram('mariadbd')) await onServer('mysql', await startMariadb(), measure);
}

async function onServer(
  databaseClient: 'postgres' | 'mysql',
  server: DatabaseServer,
  measure: Measurement,
): Promise<void> {
  const open = (databaseUrl: string) => createDatabase({ databaseClient, databaseUrl, embeddedDbPath: '' });
  await measure(databaseClient, async (name) => {
    const admin = await open(server.url);
    await admin.exec(`CREATE DATABASE ${name}`);
    await admin.close();
    return open(new URL(`/${name}`, server.url).href);
  });
  await server.stop();
}
