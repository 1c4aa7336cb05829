import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { hasErrorCode } from '../../../tools/error-code.ts';

/** Why the folder of an embedded database can't be used as it is. */
export const folderRefusals = {
  'other files':
    'The database folder holds files, but no database: PG_VERSION is missing. Restore the folder from a backup, or move it away',
  'other version': 'The database was made by another version of its engine, which this program cannot open',
  damaged: 'The database cannot be opened: the disk may be full, or its files damaged',
};

/** The PostgreSQL version that the embedded engine is built from. */
const ENGINE_VERSION = '19';

/** What lies where the embedded engine is to open its database. It would begin a new one over any other files. */
export async function folderContent(
  folder: string,
): Promise<'nothing' | 'database' | 'other version' | 'other files'> {
  const names: string[] = await readdir(folder).catch((error: unknown) => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  });
  if (names.length === 0) return 'nothing';
  if (!names.includes('PG_VERSION')) return 'other files';
  const version = await readFile(join(folder, 'PG_VERSION'), 'utf8');
  return version.trim() === ENGINE_VERSION ? 'database' : 'other version';
}
