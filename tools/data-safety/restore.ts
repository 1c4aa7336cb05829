import { copyFile, mkdir, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type {
  BackupResult,
  OmittedRecords,
  RestoreMode,
  RestoreResult,
} from '../../shared/data-safety/data-bridge.ts';
import { readEnvFile, writeEnvFile } from '../files/env-file.ts';
import { BackupRefusal, backupError } from './backup-error.ts';
import { PRE_RESTORE_PREFIX } from './backup-names.ts';
import { checkDatabase } from './copied-database.ts';
import type { DataContext, MergeResult } from './data-context.ts';
import { type SwapStep, swapIn } from './directory-swap.ts';
import { installationFile } from './installation.ts';
import { files, hasDatabase, masterKey, readLiveData, storageFolders } from './package-contents.ts';
import { prepareRestore } from './restore-source.ts';
import { holdRestoredSends, keepReplacedSends } from './restored-queue.ts';
import type { SnapshotOptions } from './snapshot.ts';
import { exists, newWorkFolder, workPrefixes } from './work-folders.ts';

/** What belongs to this computer and not to the data. */
const localFiles = [
  'config/backup.json',
  installationFile,
  'desktop/window.json',
  'workbench.lock',
  'runtime.json',
  'standalone-api.token',
];

/**
 * What a package may set: settings of this program that name no other one and open no door. All others stay as they are
 * on this computer. Countless variables make a program load a file, `OPENSSL_CONF` for one, and Windows takes small
 * letters for capitals. How the server is run belongs to the computer too, and whoever named another address for Meta
 * or for a source of prices would be sent the keys to it.
 */
const plainSettings = new RegExp(
  '^(?!.*_(?:BIN|DIRS|MODEL_PATH)$|WHATSAPP_(?:LOCAL_TOKEN|STANDALONE)$|(?:AMAP|HSCIQ|META_GRAPH)_BASE_URL$)' +
    '(?:(?:ALLOW|AMAP|API|AUTO|AVATAR|CRM|DATABASE|DESKTOP|DOCUMENT|EMBEDDED|HSCIQ|LOG|MEDIA|META|PRODUCT|SEED|SESSION|' +
    'VELMORA|WA|WEB|WHATSAPP|WHISPER|WORKBENCH)_[A-Z\\d_]+|HOST|JWT_SECRET|PORT)$',
);

/** Replaces the live data by a backup, or adds the backup's conversations to it. Until the swap nothing live changes. */
export async function restoreBackup(
  context: DataContext,
  path: string,
  mode: RestoreMode,
  needs: {
    saveCurrentData: (options: SnapshotOptions) => Promise<BackupResult>;
    reach: (step: SwapStep) => Promise<void>;
  },
): Promise<RestoreResult> {
  const { dataRoot, progress } = context;
  progress(5, '正在解包并校验');
  const { stage, origin } = await prepareRestore(context, path);
  await refuseOverridden(dataRoot, stage, mode);
  if (mode === 'overwrite') {
    await holdRestoredSends(stage);
    await keepReplacedSends(context, stage);
    await keepLocalPrograms(dataRoot, stage);
    await context.database?.('settings', stage);
  }
  await context.database?.('attachments', stage);
  progress(20, '正在备份当前数据');
  const preRestore = (await hasData(context))
    ? await needs.saveCurrentData({
        prefix: PRE_RESTORE_PREFIX,
        source: '恢复前保护备份',
        ...(mode === 'overwrite' && {
          // Damaged data must not stand in the way of its own repair.
          acceptsUnsoundData: true,
          useCopy: (former) => keepDocumentNumbers(context, stage, former),
        }),
      })
    : null;
  const merge = mode === 'merge' ? await mergeInto(context, stage) : undefined;
  const incoming = merge?.merged ?? stage;
  await keepLocalFiles(dataRoot, incoming);
  progress(95, '正在原子替换数据');
  await swapIn(context, incoming, needs.reach);
  return { preRestore, createdAt: origin.createdAt, mode, ...(merge && { omitted: merge.omitted }) };
}

/** Customers hold documents that the backup knows nothing of: their numbers are not given out again. */
async function keepDocumentNumbers(context: DataContext, stage: string, former: string): Promise<void> {
  try {
    await context.database?.('numbers', stage, former);
  } catch (error) {
    // The former data may be damaged, but what comes in its place must not be.
    context.log(`document numbers begin where the backup left them: ${backupError(error)}`);
    await checkDatabase(context, stage);
  }
}

/** What this computer's own environment says wins over `.env`: the next start would pass by the restored data. */
async function refuseOverridden(dataRoot: string, stage: string, mode: RestoreMode): Promise<void> {
  const overriding: string[] = [];
  for (const [name, place] of Object.entries(storageFolders)) {
    const folder = resolve(dataRoot, process.env[name]?.trim() || place);
    if (folder === join(dataRoot, place)) continue;
    const isHidden = name === 'EMBEDDED_DB_PATH' || (await lacksFiles(folder, join(stage, place)));
    if (isHidden) overriding.push(name);
  }
  const key = process.env.SESSION_MASTER_KEY?.trim();
  const broughtKey = await masterKey(stage, {}, readEnvFile(join(stage, '.env')));
  if (mode === 'overwrite' && key && key !== broughtKey) overriding.push('SESSION_MASTER_KEY');
  if (overriding.length === 0) return;
  throw new BackupRefusal(
    `本机环境变量 ${overriding.join('、')} 会使恢复的数据不生效，请把它移到数据目录的 .env 文件，重启应用后再恢复`,
  );
}

/** Attachments that stay where they are need not be brought. Each has a name of its own. */
async function lacksFiles(folder: string, brought: string): Promise<boolean> {
  for (const { name } of await files(brought)) if (!(await exists(join(folder, name)))) return true;
  return false;
}

/** Attachments, or a damaged database, are never replaced unsaved either. */
async function hasData({ dataRoot, environment }: DataContext): Promise<boolean> {
  if (await hasDatabase(dataRoot, environment)) return true;
  return (await files(join(dataRoot, '.data/whatsapp'))).length > 0;
}

/** Gives a copy of the live data, everything at its usual place, with what only the backup has. */
async function mergeInto(
  context: DataContext,
  stage: string,
): Promise<{ merged: string; omitted: OmittedRecords }> {
  const { dataRoot, environment, database, progress } = context;
  if (!database) throw new Error('A merge needs the data worker');
  const merged = await newWorkFolder(dataRoot, workPrefixes.merge);
  const live = await readLiveData(dataRoot, environment);
  for (const name of live.folders) await mkdir(join(merged, name), { recursive: true });
  for (const { name, path } of live.files) await copyFile(path, join(merged, name));
  const [from, to] = [join(dataRoot, '.env'), join(merged, '.env')];
  // The settings that moved a folder must not lead away from what is merged here.
  if (live.isRelocated) await writeEnvFile(to, { ...live.env, ...storageFolders });
  else if (await exists(from)) await copyFile(from, to);
  progress(85, '正在合并不存在的会话');
  const { omitted } = (await database('merge', merged, stage)) as MergeResult;
  await checkDatabase(context, merged);
  return { merged, omitted };
}

/** A package that brings such a file could send the next backups to somebody else. */
async function keepLocalFiles(dataRoot: string, incoming: string): Promise<void> {
  for (const name of localFiles) {
    const [from, to] = [join(dataRoot, '.data', name), join(incoming, '.data', name)];
    await rm(to, { recursive: true, force: true });
    if (!(await exists(from))) continue;
    await mkdir(dirname(to), { recursive: true });
    await copyFile(from, to);
  }
}

/** A package could bring a program along, and settings by which the next start runs it. */
async function keepLocalPrograms(dataRoot: string, incoming: string): Promise<void> {
  // The next start would run the compiled scripts in it as they are.
  await rm(join(incoming, '.data/cache'), { recursive: true, force: true });
  const path = join(incoming, '.env');
  if (!(await exists(path))) return;
  const [brought = {}, own = {}] = [path, join(dataRoot, '.env')].map((file) =>
    Object.groupBy(Object.entries(readEnvFile(file)), ([name]) =>
      plainSettings.test(name) ? 'plain' : 'others',
    ),
  );
  await writeEnvFile(path, Object.fromEntries([...(brought.plain ?? []), ...(own.others ?? [])]));
}
