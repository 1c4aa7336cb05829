import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { createDatabase, type Database } from '../../server/db/engine/database.ts';
import { migrate } from '../../server/db/migrations/migrate.ts';
import { latestSchemaVersion } from '../../server/db/migrations/versions.ts';

/** Opens the database of a copied data root and brings it to the newest schema. Never for the live data root. */
export async function open(root: string): Promise<Database> {
  const folder = join(root, '.data/whatsapp/pgdata');
  // The engine would create a database where there is none.
  await access(join(folder, 'PG_VERSION'));
  const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: folder }).catch(
    (cause: unknown) => {
      throw new Error('数据库无法打开：磁盘可能已满，或文件已损坏，当前数据未修改', { cause });
    },
  );
  try {
    const { rows } = await database.query<{ version: number }>(
      'SELECT MAX(version) AS version FROM schema_migrations',
    );
    if ((rows[0]?.version ?? 0) > latestSchemaVersion) throw new Error('数据库版本高于当前软件，请先升级');
    await migrate(database);
    return database;
  } catch (error) {
    await database.close();
    throw error;
  }
}
