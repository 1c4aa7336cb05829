import { join } from 'node:path';
import { createDatabase, type Database, type DatabaseTransaction } from '../../server/db/engine/database.ts';
import { folderContent } from '../../server/db/engine/database-folder.ts';
import { migrate } from '../../server/db/migrations/migrate.ts';
import { latestSchemaVersion } from '../../server/db/migrations/versions.ts';

const refusals = {
  nothing: '没有找到数据库，当前数据未修改',
  'other files': '数据库文件不完整：缺少 PG_VERSION，当前数据未修改',
  'other version': '数据库由其他版本的数据库引擎创建，当前软件无法打开，当前数据未修改',
};

/** Hears that a job has come a little further. */
export type OnStep = () => void;

/** Opens the database of a copied data root and brings it to the newest schema. Never for the live data root. */
export async function open(root: string, onStep: OnStep = () => {}): Promise<Database> {
  const folder = join(root, '.data/whatsapp/pgdata');
  const content = await folderContent(folder);
  if (content !== 'database') throw new Error(refusals[content]);
  const opened = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: folder }).catch(
    (cause: unknown) => {
      throw new Error('数据库无法打开：磁盘可能已满，或文件已损坏，当前数据未修改', { cause });
    },
  );
  const database = tellingSteps(opened, onStep);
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

/** Every statement that has been answered is a step. */
function tellingSteps(database: Database, onStep: OnStep): Database {
  const statements = (handle: DatabaseTransaction): DatabaseTransaction => ({
    kind: handle.kind,
    query: (text, params) => handle.query<never>(text, params).finally(onStep),
    exec: (text) => handle.exec(text).finally(onStep),
  });
  return {
    ...statements(database),
    transaction: (callback) => database.transaction((transaction) => callback(statements(transaction))),
    close: () => database.close(),
  };
}
