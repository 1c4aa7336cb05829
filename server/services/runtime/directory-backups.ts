import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { DirectoryBackup } from '../../../shared/runtime/runtime-information.ts';

const SHOWN_BACKUPS = 7;

/** Written last: a backup without it was cut short. */
const completionSchema = z.object({
  kind: z.literal('velmora-whatsapp-backup'),
  createdAt: z.string(),
  bytes: z.union([z.string(), z.number()]).transform(String),
});

/** The newest backups first. */
export async function listDirectoryBackups(dataRoot: string): Promise<DirectoryBackup[]> {
  const folder = join(dataRoot, 'backup');
  const names = (await readdir(folder).catch(() => [])).filter((name) =>
    /^\d{4}-\d{2}-\d{2}-\d{4}$/.test(name),
  );
  const backups = await Promise.all(
    names
      .sort()
      .reverse()
      .map((name) => readBackup(folder, name)),
  );
  return backups.filter((backup) => backup !== null).slice(0, SHOWN_BACKUPS);
}

async function readBackup(folder: string, name: string): Promise<DirectoryBackup | null> {
  try {
    const record: unknown = JSON.parse(await readFile(join(folder, name, 'backup.json'), 'utf8'));
    const { createdAt, bytes } = completionSchema.parse(record);
    return { name, createdAt, bytes };
  } catch {
    return null;
  }
}

/** How the last backup went, by the level of the log's last line. */
export async function directoryBackupStatus(dataRoot: string): Promise<string> {
  const log = await readFile(join(dataRoot, '.data', 'backup.log'), 'utf8').catch(() => '');
  const lastLine = log.trim().split('\n').at(-1) ?? '';
  if (lastLine.includes('[WARN]')) return '最近备份有警告，请检查备份日志';
  return lastLine.includes('[INFO]') ? '最近备份任务已记录' : '暂无备份记录';
}
