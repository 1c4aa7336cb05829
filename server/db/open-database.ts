import { existsSync } from 'node:fs';
import { cp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { renameOver } from '../../tools/files/atomic-file.ts';
import { applicationRoot } from '../../tools/runtime/roots.ts';
import { createDatabase, type Database, type DatabaseSettings } from './engine/database.ts';

/** A migrated database without any data of a user. `npm start` and `npm test` keep it up to date. */
export const preparedDatabase = join(applicationRoot, 'dist/database');

/** Opens the chosen engine. A new installation begins with a copy of the prepared database: to create one takes seconds. */
export async function openDatabase(settings: DatabaseSettings): Promise<Database> {
  const { databaseClient, embeddedDbPath: folder } = settings;
  const isNew = databaseClient === 'embedded' && folder !== 'memory://' && !existsSync(folder);
  if (isNew && existsSync(preparedDatabase)) {
    // A copy that was interrupted never gets the name.
    const draft = `${folder}.new`;
    await rm(draft, { recursive: true, force: true });
    await cp(preparedDatabase, draft, { recursive: true });
    await renameOver(draft, folder);
  }
  return createDatabase(settings);
}
