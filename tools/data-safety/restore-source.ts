import { cp, lstat, mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { z } from 'zod';
import { inventory } from '../backup-inventory.ts';
import { readEnvFile, writeEnvFile } from '../files/env-file.ts';
import { BackupRefusal } from './backup-error.ts';
import { BACKUP_KIND } from './backup-manifest.ts';
import { checkDatabase } from './copied-database.ts';
import type { DataContext } from './data-context.ts';
import { files, masterKey, masterKeyFile, storageFolders, usesEmbeddedDatabase } from './package-contents.ts';
import { unpackBackup } from './package-reader.ts';
import { clearAway, exists, newWorkFolder, nothingIfMissing, workPrefixes } from './work-folders.ts';

/** What a backup says of itself. */
interface RestoreOrigin {
  appVersion: string;
  createdAt: string;
  source: string;
}

/** A backup in a work folder, checked and as it will become live. */
interface RestoreSource {
  stage: string;
  origin: RestoreOrigin;
}

/** Brings a package or a directory backup into a work folder. Leaves nothing behind when it fails. */
export async function prepareRestore(context: DataContext, path: string): Promise<RestoreSource> {
  const stage = await newWorkFolder(context.dataRoot, workPrefixes.stage);
  try {
    const isFolder = (await stat(path)).isDirectory();
    const origin = isFolder
      ? await copyDirectoryBackup(context, path, stage)
      : await unpackBackup(path, stage);
    refuseNewer(origin.appVersion, context.version);
    await checkDatabase(context, stage);
    if (!isFolder) refuseOtherStorage(stage);
    return { stage, origin };
  } catch (error) {
    await clearAway(context, stage, workPrefixes.stage);
    throw error;
  }
}

function refuseNewer(packed: string, running: string): void {
  if (!/^\d+\.\d+\.\d+$/.test(packed)) throw new BackupRefusal('备份版本格式错误');
  const [own, other] = [running, packed].map((version) => version.split('.').map(Number));
  const difference = other?.map((part, index) => part - (own?.[index] ?? 0)).find((part) => part !== 0);
  if (difference && difference > 0) throw new BackupRefusal('备份由更新版本创建，请先升级软件');
}

/** Settings that lead elsewhere than to what the package brings would have all later data stored there. */
function refuseOtherStorage(stage: string): void {
  const env = readEnvFile(join(stage, '.env'));
  const isElsewhere = Object.entries(storageFolders).some(
    ([name, place]) => resolve(stage, env[name]?.trim() || place) !== join(stage, place),
  );
  if (isElsewhere || !usesEmbeddedDatabase({}, env)) throw new BackupRefusal('备份清单无效');
}

const directoryBackupSchema = z.object({
  kind: z.literal(BACKUP_KIND),
  version: z.literal(1),
  createdAt: z.string(),
  files: z.coerce.number(),
  bytes: z.coerce.number(),
});

/** Such a backup holds database and attachments alone; the rest is taken from this computer. */
async function copyDirectoryBackup(
  context: DataContext,
  backup: string,
  stage: string,
): Promise<RestoreOrigin> {
  if ((await lstat(backup)).isSymbolicLink()) throw new BackupRefusal('旧备份不能是链接');
  const content: unknown = JSON.parse(await readFile(join(backup, 'backup.json'), 'utf8'));
  const { data: record } = directoryBackupSchema.safeParse(content);
  if (!record) throw new BackupRefusal('旧备份格式错误');
  const copied = [];
  for (const [name, place] of [
    ['pgdata', storageFolders.EMBEDDED_DB_PATH],
    ['media', storageFolders.MEDIA_STORAGE_PATH],
  ] as const) {
    const from = join(backup, name);
    await files(from);
    // Counted as it was when the backup was made: with what a killed process had left half written.
    copied.push(...((await inventory(from).catch(nothingIfMissing)) ?? []));
    await copy(from, join(stage, place));
  }
  const bytes = copied.reduce((sum, { size }) => sum + size, 0);
  if (copied.length !== record.files || bytes !== record.bytes) {
    throw new BackupRefusal('旧备份文件数量或大小不一致，当前数据未修改');
  }
  await copyLocalData(context, stage);
  const source = '旧版备份（沿用本机配置与密钥）';
  return { createdAt: record.createdAt, appVersion: context.version, source };
}

async function copyLocalData({ dataRoot, environment }: DataContext, stage: string): Promise<void> {
  await files(join(dataRoot, '.data'));
  for (const place of ['.data/config', storageFolders.WORKBENCH_IMPORTS_PATH]) {
    await copy(join(dataRoot, place), join(stage, place));
  }
  const env = readEnvFile(join(dataRoot, '.env'));
  const key = await masterKey(dataRoot, environment, env);
  if (!key) throw new BackupRefusal('旧备份不含密钥，需在原电脑恢复或先找回原密钥');
  await writeFile(join(stage, masterKeyFile), key, { flag: 'wx', mode: 0o600 });
  const { EMBEDDED_DB_PATH, MEDIA_STORAGE_PATH } = storageFolders;
  const places = { DATABASE_CLIENT: 'embedded', EMBEDDED_DB_PATH, MEDIA_STORAGE_PATH };
  await writeEnvFile(join(stage, '.env'), { ...env, SESSION_MASTER_KEY: key, ...places });
}

async function copy(from: string, to: string): Promise<void> {
  if (!(await exists(from))) return;
  await mkdir(dirname(to), { recursive: true });
  await cp(from, to, { recursive: true, force: false, errorOnExist: true });
}
