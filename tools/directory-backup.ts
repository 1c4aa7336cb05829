import { appendFile, cp, lstat, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codedError, type InventoryFile, inventory, removeBackupDirectory } from './backup-inventory.ts';
import { BACKUP_KIND } from './data-safety/backup-manifest.ts';
import { directoryBackupName, minuteName } from './data-safety/backup-names.ts';
import { DISK_RESERVE_BYTES, exists, freeBytes, inside } from './data-safety/work-folders.ts';
import { hasErrorCode } from './error-code.ts';
import { readEnvFile } from './files/env-file.ts';
import { applicationRoot } from './runtime/roots.ts';

// Copies database and attachments into a folder of their own, at a time when no server uses them. Nothing of ours starts
// it, only a person who runs it. Whatever happens, it reports and ends normally, so that a script around it can go on.

const KEPT_BACKUPS = 7;

type BackupOutcome =
  | { status: 'disabled' }
  | { status: 'skipped'; reason: 'external_database' | 'existing' | 'incomplete_existing' | 'space' }
  | { status: 'complete'; name: string; bytes: string }
  | { status: 'failed'; code: string; stage: string };

/** One run, and how far it has come. */
interface Run {
  root: string;
  now: Date;
  environment: NodeJS.ProcessEnv;
  stage: string;
  /** The folder that is to be removed when the run fails. */
  unfinished?: string;
}

export async function runBackup(
  options: { projectRoot?: string; now?: Date; environment?: NodeJS.ProcessEnv } = {},
): Promise<BackupOutcome> {
  const { projectRoot = applicationRoot, now = new Date(), environment = {} } = options;
  const run: Run = { root: resolve(projectRoot), now, environment, stage: 'prepare' };
  try {
    return await backUp(run);
  } catch (error) {
    if (run.unfinished) await rm(run.unfinished, { recursive: true, force: true }).catch(() => {});
    const reason = hasErrorCode(error, 'BACKUP_SOURCE_CHANGED')
      ? '复制期间数据发生变化，请在服务启动前备份'
      : '备份未完成，请检查源目录、权限及磁盘空间';
    const code = codeOf(error);
    await report(run, 'WARN', `${reason}（${run.stage}/${code}）；继续启动。`);
    return { status: 'failed', code, stage: run.stage };
  }
}

async function backUp(run: Run): Promise<BackupOutcome> {
  const { root, now } = run;
  const settings = { ...readEnvFile(join(root, '.env')), ...process.env, ...run.environment };
  if (settings.WORKBENCH_BACKUP_ENABLED === 'false') {
    await report(run, 'INFO', '自动备份已关闭。');
    return { status: 'disabled' };
  }
  if ((settings.DATABASE_CLIENT || 'embedded') !== 'embedded') {
    await report(run, 'WARN', '当前数据库不是内置数据库，文件备份不适用于远程数据库，已跳过。');
    return { status: 'skipped', reason: 'external_database' };
  }
  const backups = join(root, 'backup');
  const sources = [
    { name: 'pgdata', folder: resolve(root, settings.EMBEDDED_DB_PATH || '.data/whatsapp/pgdata') },
    { name: 'media', folder: resolve(root, settings.MEDIA_STORAGE_PATH || '.data/whatsapp/media') },
  ];
  if (sources.some(({ folder }) => inside(folder, backups) || inside(backups, folder))) {
    throw new Error('The backup would hold itself');
  }
  run.stage = 'scan_sources';
  const listed = await Promise.all(sources.map(({ folder }) => inventory(folder)));
  await mkdir(backups, { recursive: true });
  if ((await lstat(backups)).isSymbolicLink()) throw codedError('BACKUP_SYMLINK');

  const name = minuteName(now);
  const target = join(backups, name);
  if (await exists(target)) return reportExisting(run, target);
  const files = listed.flat();
  const bytes = files.reduce((sum, { size }) => sum + size, 0);
  if ((await freeBytes(backups)) < bytes + DISK_RESERVE_BYTES) {
    await report(run, 'WARN', '可用空间不足（需预留 64MB），已跳过备份，继续启动。');
    return { status: 'skipped', reason: 'space' };
  }
  await mkdir(target, { mode: 0o700 });
  run.unfinished = target;
  for (const source of sources) {
    run.stage = `copy_${source.name}`;
    const options = { recursive: true, force: false, errorOnExist: true };
    await cp(source.folder, join(target, source.name), options);
  }
  run.stage = 'verify_copy';
  for (const [index, source] of sources.entries()) {
    if (!isDeepStrictEqual(await inventory(source.folder), listed[index])) {
      throw codedError('BACKUP_SOURCE_CHANGED');
    }
    const copied = await inventory(join(target, source.name));
    if (!isDeepStrictEqual(copied.map(nameAndSize), listed[index]?.map(nameAndSize))) {
      throw new Error('The copy differs from its source');
    }
  }
  run.stage = 'mark_complete';
  const record = { kind: BACKUP_KIND, version: 1, createdAt: now.toISOString(), bytes: String(bytes) };
  const content = JSON.stringify({ ...record, files: files.length }, null, 2);
  await writeFile(join(target, 'backup.json'), content, { flag: 'wx' });
  delete run.unfinished;
  run.stage = 'prune_backups';
  await prune(backups, target);
  await report(run, 'INFO', `备份完成：${name}；保留最近 ${KEPT_BACKUPS} 份。`);
  return { status: 'complete', name, bytes: String(bytes) };
}

function nameAndSize({ name, size }: InventoryFile) {
  return { name, size };
}

async function reportExisting(run: Run, target: string): Promise<BackupOutcome> {
  if (await isComplete(target)) {
    await report(run, 'INFO', '本分钟已有完整备份，跳过重复备份。');
    return { status: 'skipped', reason: 'existing' };
  }
  await report(run, 'WARN', '本分钟存在未完成或未知的备份目录，已跳过，请稍后重试。');
  return { status: 'skipped', reason: 'incomplete_existing' };
}

/** A folder without its record was cut short, or is none of ours. */
async function isComplete(folder: string): Promise<boolean> {
  try {
    const record = JSON.parse(await readFile(join(folder, 'backup.json'), 'utf8'));
    return record.kind === BACKUP_KIND && record.version === 1;
  } catch {
    return false;
  }
}

/** Whatever the others are called: after the clock was set back, the copy just made would seem to be the oldest. */
async function prune(backups: string, justMade: string): Promise<void> {
  const complete: string[] = [];
  for (const entry of await readdir(backups, { withFileTypes: true })) {
    const path = join(backups, entry.name);
    if (path === justMade) continue;
    if (entry.isDirectory() && directoryBackupName.test(entry.name) && (await isComplete(path))) {
      complete.push(path);
    }
  }
  const surplus = complete
    .sort()
    .reverse()
    .slice(KEPT_BACKUPS - 1);
  for (const path of surplus) await removeBackupDirectory(backups, path);
}

function codeOf(error: unknown): string {
  const code = error instanceof Error && 'code' in error ? String(error.code) : '';
  return /^[A-Z0-9_]+$/.test(code) ? code : 'BACKUP_ERROR';
}

/** The server shows the level of the last line to the user. */
async function report({ root }: Run, level: 'INFO' | 'WARN', message: string): Promise<void> {
  if (level === 'WARN') console.error(`[备份警告] ${message}`);
  else console.log(`[备份] ${message}`);
  try {
    await mkdir(join(root, '.data'), { recursive: true });
    const line = `${new Date().toISOString()} [${level}] ${message}\n`;
    await appendFile(join(root, '.data/backup.log'), line, { mode: 0o600 });
  } catch {
    console.error('[备份警告] 无法写入备份日志，继续启动。');
  }
}

if (import.meta.main) await runBackup();
