import { readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { buildDataRoot, readFiles, smallestData } from '../test/builders/data-root.ts';
import { removeBackupDirectory } from './backup-inventory.ts';
import { runBackup } from './directory-backup.ts';

const data = { ...smallestData, '.data/whatsapp/pgdata/pg_notify/': '', '.data/whatsapp/media/a.log': 'log' };

/** Runs at a minute of the same hour, without the test's own console output. */
function runAt(projectRoot: string, minute: number, environment = {}) {
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  return runBackup({ projectRoot, now: new Date(2024, 2, 5, 9, minute), environment });
}

const logOf = (root: string) => readFileSync(join(root, '.data/backup.log'), 'utf8');

test('copies database and attachments once a minute and keeps the seven newest', async () => {
  const root = buildDataRoot({ ...data, 'backup/2024-03-05-0800/stranger': 'no record' });
  expect(await runAt(root, 0)).toEqual({ status: 'complete', name: '2024-03-05-0900', bytes: '5' });
  const made = join(root, 'backup/2024-03-05-0900');
  if (process.platform !== 'win32') expect(statSync(made).mode & 0o777).toBe(0o700);
  const { 'backup.json': record, ...copied } = readFiles(made);
  expect(copied).toEqual({ 'pgdata/PG_VERSION': '19', 'pgdata/pg_notify/': '', 'media/a.log': 'log' });
  expect(JSON.parse(record ?? '')).toEqual({
    kind: 'velmora-whatsapp-backup',
    version: 1,
    createdAt: new Date(2024, 2, 5, 9).toISOString(),
    bytes: '5',
    files: 2,
  });
  expect(await runAt(root, 0)).toEqual({ status: 'skipped', reason: 'existing' });
  for (let minute = 1; minute <= 7; minute++) await runAt(root, minute);
  expect(readdirSync(join(root, 'backup'))).toEqual([
    '2024-03-05-0800',
    ...[1, 2, 3, 4, 5, 6, 7].map((minute) => `2024-03-05-090${minute}`),
  ]);
  // The clock was set back: it is the newest all the same.
  expect(await runAt(root, 0)).toMatchObject({ status: 'complete' });
  expect(readdirSync(join(root, 'backup'))).toEqual([
    '2024-03-05-0800',
    ...[0, 2, 3, 4, 5, 6, 7].map((minute) => `2024-03-05-090${minute}`),
  ]);
  expect(logOf(root)).toMatch(/^\S+Z \[INFO\] 备份完成：2024-03-05-0900；保留最近 7 份。\n/);
});

test.each([
  ['switched off', data, { WORKBENCH_BACKUP_ENABLED: 'false' }, { status: 'disabled' }, '自动备份已关闭。'],
  [
    'a database elsewhere',
    { ...data, '.env': 'DATABASE_CLIENT=mysql' },
    {},
    { status: 'skipped', reason: 'external_database' },
    '[WARN]',
  ],
  [
    'no attachments',
    smallestData,
    {},
    { status: 'failed', code: 'ENOENT', stage: 'scan_sources' },
    '（scan_sources/ENOENT）；继续启动。',
  ],
  [
    'a folder of this minute',
    { ...data, 'backup/2024-03-05-0900/': '' },
    {},
    { status: 'skipped', reason: 'incomplete_existing' },
    '[WARN]',
  ],
  [
    'a source around the backup',
    data,
    { MEDIA_STORAGE_PATH: '.' },
    { status: 'failed', code: 'BACKUP_ERROR', stage: 'prepare' },
    '[WARN]',
  ],
])('%s: reports and changes nothing else', async (_, files, environment, outcome, line) => {
  const root = buildDataRoot(files);
  const before = readFiles(root);
  expect(await runAt(root, 0, environment)).toEqual(outcome);
  expect(logOf(root)).toContain(line);
  expect(readFiles(root)).toEqual({ ...before, '.data/backup.log': logOf(root) });
});

test('a link in the data and data that changes meanwhile leave no copy', async () => {
  const root = buildDataRoot(data);
  const media = join(root, '.data/whatsapp/media');
  const { cp } = fs;
  vi.spyOn(fs, 'cp').mockImplementationOnce((...copy) => {
    writeFileSync(join(media, 'late.jpg'), '');
    return cp(...copy);
  });
  syncBuiltinESMExports();
  expect(await runAt(root, 0)).toEqual({
    status: 'failed',
    code: 'BACKUP_SOURCE_CHANGED',
    stage: 'verify_copy',
  });
  symlinkSync('/', join(media, 'link'));
  expect(await runAt(root, 1)).toEqual({ status: 'failed', code: 'BACKUP_SYMLINK', stage: 'scan_sources' });
  expect(readdirSync(join(root, 'backup'))).toEqual([]);
});

test('removes nothing outside the backup folder', async () => {
  const root = buildDataRoot({ 'backup/2024-03-05-0900/': '', 'elsewhere/file': '' });
  const backups = join(root, 'backup');
  symlinkSync(join(root, 'elsewhere'), join(backups, 'link'));
  for (const target of ['.', '../elsewhere', 'link', '2024-03-05-0900/..']) {
    await expect(removeBackupDirectory(backups, join(backups, target))).rejects.toThrow();
  }
  expect(readdirSync(backups)).toEqual(['2024-03-05-0900', 'link']);
  expect(readFiles(join(root, 'elsewhere'))).toEqual({ file: '' });
});
