import { randomUUID } from 'node:crypto';
import { readdir, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { BackupResult } from '../../shared/data-safety/data-bridge.ts';
import { flushFolder, renameOver } from '../files/atomic-file.ts';
import { writeEnvFile } from '../files/env-file.ts';
import { SideBySide } from '../side-by-side.ts';
import { BackupRefusal } from './backup-error.ts';
import { BACKUP_KIND, type BackupManifest, sha256Of } from './backup-manifest.ts';
import { minuteName, partialName } from './backup-names.ts';
import { checkDatabase } from './copied-database.ts';
import type { DataContext } from './data-context.ts';
import { giveInstallationMark } from './installation.ts';
import {
  databaseMark,
  type LiveData,
  masterKey,
  masterKeyFile,
  readLiveData,
  type SourceFile,
  storageFolders,
  usesEmbeddedDatabase,
} from './package-contents.ts';
import { unpackBackup } from './package-reader.ts';
import { writePackage } from './package-writer.ts';
import {
  atomicJson,
  clearAway,
  exists,
  inside,
  newWorkFolder,
  workPrefixes,
  writable,
} from './work-folders.ts';

export interface SnapshotOptions {
  /** Begins the archive's name. */
  prefix?: string;
  /** What made the backup, in words for the user. */
  source?: string;
  /** Keeps the copy also when its database does not pass the check. */
  acceptsUnsoundData?: boolean;
  /** Is given the unpacked copy by which the package was checked, while it is there. */
  useCopy?: (root: string) => Promise<void>;
}

const ABANDONED_MS = 24 * 60 * 60 * 1000;

/** They name folders of this computer. */
const computerSettings = ['VORN_DATA_ROOT', 'PORTABLE_EXECUTABLE_DIR', 'WORKBENCH_RUNTIME_DIR'];

/** Writes a package of the data root into a folder. It gets its name once it has been read back and checked. */
export async function writeSnapshot(
  context: DataContext,
  directory: string,
  { prefix = '', source = '手动备份', ...checking }: SnapshotOptions = {},
): Promise<BackupResult> {
  const { dataRoot, progress } = context;
  progress(10, '正在检查备份目录');
  // First of all: it may be they that leave no room.
  await removeAbandoned(directory, context.now()).catch(() => {});
  await writable(directory);
  if (inside(join(dataRoot, '.data'), directory)) throw new BackupRefusal('备份目标不能在 .data 内');
  const live = await readLiveData(dataRoot, context.environment);
  const key = await checkLiveData(context, live);

  const work = await newWorkFolder(dataRoot, workPrefixes.contents);
  let partial: string | undefined;
  try {
    const files = [...live.files, ...(await writeSettings(work, live, key))];
    await writable(directory, sizeOf(files));
    const now = context.now();
    const manifest: BackupManifest = {
      directories: [...new Set(live.folders)].sort(),
      kind: BACKUP_KIND,
      version: 2,
      appVersion: context.version,
      database: 'embedded',
      createdAt: now.toISOString(),
      source,
      installation: await giveInstallationMark(dataRoot),
      inventory: await takeInventory(files),
    };
    const name = prefix + minuteName(now);
    partial = `${await freeName(directory, name)}.${randomUUID()}.partial`;
    await writePackage(partial, manifest, files, packing(context));
    progress(80, '正在校验备份');
    await verify(context, partial, checking);
    // Another computer with the same backup folder may have taken the first name meanwhile.
    const archive = await freeName(directory, name);
    await publish(partial, archive, manifest);
    context.log(`backup completed source=${source}`);
    const { size: bytes } = await stat(archive);
    return { name: basename(archive), path: archive, directory, bytes, createdAt: manifest.createdAt };
  } finally {
    if (partial) await rm(partial, { force: true });
    await clearAway(context, work, workPrefixes.contents);
  }
}

/** Refuses what could not be restored; gives the master key. */
async function checkLiveData({ dataRoot, environment }: DataContext, live: LiveData): Promise<string> {
  if (!usesEmbeddedDatabase(environment, live.env)) {
    throw new BackupRefusal('远程数据库不支持桌面文件备份与恢复，请使用数据库专用工具');
  }
  const key = await masterKey(dataRoot, environment, live.env);
  if (!key) throw new BackupRefusal('缺少数据加密密钥，无法创建可恢复备份');
  if (!live.files.some(({ name }) => name === databaseMark)) {
    throw new BackupRefusal('数据库尚未创建，无法备份');
  }
  live.files = live.files.filter(({ name }) => name !== masterKeyFile);
  return key;
}

/** The key and the settings as another computer needs them: everything at its usual place. */
async function writeSettings(work: string, { env }: LiveData, key: string): Promise<SourceFile[]> {
  const [keyPath, envPath] = [join(work, 'key'), join(work, 'env')];
  await writeFile(keyPath, key, { mode: 0o600 });
  await writeEnvFile(envPath, {
    ...Object.fromEntries(Object.entries(env).filter(([name]) => !computerSettings.includes(name))),
    ...storageFolders,
    DATABASE_CLIENT: 'embedded',
    SESSION_MASTER_KEY: key,
  });
  return [
    { name: masterKeyFile, path: keyPath, size: (await stat(keyPath)).size },
    { name: '.env', path: envPath, size: (await stat(envPath)).size },
  ];
}

function sizeOf(files: readonly SourceFile[]): number {
  return files.reduce((sum, { size }) => sum + size, 0);
}

async function takeInventory(files: readonly SourceFile[]): Promise<BackupManifest['inventory']> {
  const inventory = files.map(({ name, size }) => ({ name, size, sha256: '' }));
  const reading = new SideBySide();
  for (const [index, item] of inventory.entries()) {
    await reading.begin(async () => {
      item.sha256 = await sha256Of(files[index]?.path ?? '');
    });
  }
  await reading.settled();
  return inventory;
}

/** A power cut leaves a package half written. Another computer may be writing to the same folder right now. */
async function removeAbandoned(directory: string, now: Date): Promise<void> {
  for (const name of await readdir(directory)) {
    if (!partialName.test(name)) continue;
    const path = join(directory, name);
    const { mtimeMs } = await stat(path);
    if (now.getTime() - mtimeMs > ABANDONED_MS) await rm(path, { force: true });
  }
}

async function freeName(directory: string, name: string): Promise<string> {
  let path = join(directory, `${name}.zip`);
  for (let copy = 1; await exists(path); copy++) path = join(directory, `${name}-${copy}.zip`);
  return path;
}

function packing({ progress }: DataContext): (share: number) => void {
  let told = 0;
  return (share) => {
    const percent = Math.round(30 + 45 * share);
    if (percent > told) progress(percent, '正在打包文件');
    told = percent;
  };
}

/** Reads the new package as a restore would. */
async function verify(
  context: DataContext,
  archive: string,
  { acceptsUnsoundData, useCopy }: SnapshotOptions,
): Promise<void> {
  const check = await newWorkFolder(context.dataRoot, workPrefixes.check);
  try {
    await unpackBackup(archive, check);
    await checkDatabase(context, check).catch((error: unknown) => {
      if (!acceptsUnsoundData) throw error;
      context.log('the data saved before the restore is unsound');
    });
    await useCopy?.(check);
  } finally {
    await clearAway(context, check, workPrefixes.check);
  }
}

/** A package counts only with the file beside it, which therefore comes first. */
async function publish(partial: string, archive: string, manifest: BackupManifest): Promise<void> {
  const sideFile = `${archive}.json`;
  await atomicJson(sideFile, manifest);
  try {
    await renameOver(partial, archive);
    // The user may pull the stick out as soon as the backup is said to be there.
    await flushFolder(dirname(archive));
  } catch (error) {
    await rm(sideFile, { force: true });
    throw error;
  }
}
