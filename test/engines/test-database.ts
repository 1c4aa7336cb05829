import { randomUUID } from 'node:crypto';
import { inject, onTestFinished } from 'vitest';
import { createDatabase, type Database } from '../../server/db/engine/database.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** The engine on which this project runs the store tests. */
    engine: 'embedded' | 'postgres' | 'mariadb';
    /** Addresses of the run's throw-away servers; a project has those that it starts. */
    postgres: string;
    mariadb: string;
  }
}

const clients = { postgres: 'postgres', mariadb: 'mysql' } as const;

/** The address of a new, empty database on one of the run's servers. */
export async function serverAddress(server: 'postgres' | 'mariadb'): Promise<string> {
  const address = new URL(inject(server));
  const name = `test_${randomUUID().replaceAll('-', '')}`;
  const admin = await createDatabase({
    databaseClient: clients[server],
    databaseUrl: address.href,
    embeddedDbPath: '',
  });
  await admin.exec(`CREATE DATABASE ${name}`);
  await admin.close();
  address.pathname = `/${name}`;
  return address.href;
}

/** A handle on a new, empty database of the project's engine; closed when the test ends. */
export async function emptyDatabase(): Promise<Database> {
  const engine = inject('engine');
  const database = await createDatabase(
    engine === 'embedded'
      ? { databaseClient: 'embedded', databaseUrl: '', embeddedDbPath: 'memory://' }
      : { databaseClient: clients[engine], databaseUrl: await serverAddress(engine), embeddedDbPath: '' },
  );
  onTestFinished(() => database.close());
  return database;
}
