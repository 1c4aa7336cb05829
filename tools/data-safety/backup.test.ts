import { mkdirSync, readdirSync, statSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newDataRoot } from '../../test/builders/api-process.ts';
import {
  buildDataRoot,
  masterKey,
  readFiles,
  smallestData,
  writeFiles,
} from '../../test/builders/data-root.ts';
import { readEnvFile } from '../files/env-file.ts';
import { backupError } from './backup-error.ts';
import { DataSafety, type DataSafetyOptions } from './data-safety.ts';
import { unpackBackup } from './package-reader.ts';

const attachment = 'b1f0a9a2-4c55-4e7e-9a71-0d5f3a9f9d10';

/** A data root with a backup folder beside it. */
function openDataRoot(
  files: Record<string, string> = smallestData,
  options: Partial<DataSafetyOptions> = {},
) {
  const dataRoot = buildDataRoot(files);
  const directory = newDataRoot();
  const now = () => new Date(2026, 0, 5, 9, 7);
  return {
    dataRoot,
    directory,
    safety: new DataSafety({ dataRoot, defaultDirectory: directory, now, ...options }),
  };
}

async function unpacked(path: string): Promise<Record<string, string>> {
  const folder = newDataRoot();
  await unpackBackup(path, folder);
  const { 'backup.json': _, ...files } = readFiles(folder);
  return files;
}

async function refusal(work: Promise<unknown>): Promise<string> {
  return work.then(
    () => 'succeeded',
    (error) => backupError(error),
  );
}

test('a package holds the user’s data with its empty folders, and nothing that belongs to this computer', async () => {
  const kept = {
    ...smallestData,
    '.data/whatsapp/pgdata/pg_notify/': '',
    [`.data/whatsapp/media/${attachment}.log`]: 'a log that a customer sent',
    '.data/config/pricing.json': '{}',
  };
  const { dataRoot, directory, safety } = openDataRoot({
    ...kept,
    '.data/whatsapp/server.LOG': '',
    '.data/whatsapp/Cache/picture': '',
    '.data/TMP/upload': '',
    '.data/avatars/picture': '',
    '.data/cli-workspace/notes': '',
    '.data/logs/shell.log': '',
    '.data/workbench.lock': '',
    '.data/runtime.json': '',
    '.data/standalone-api.token': 'secret',
    '.data/desktop/last-start.json': '',
    '.data/desktop/window.json': '',
    '.data/config/backup.json': '{}',
    [`.data/config/pricing.json.${attachment}.tmp`]: 'what a killed process left',
    '.data/config/installation-id': 'own',
  });
  symlinkSync('/', join(dataRoot, '.data/logs/link'));
  const { name, path } = await safety.create();
  expect(name).toBe('2026-01-05-0907.zip');
  const { '.env': env, '.data/desktop/': desktop, ...files } = await unpacked(path);
  expect([files, desktop]).toEqual([kept, '']);
  expect(env?.split('\n')).toEqual([
    'EMBEDDED_DB_PATH=".data/whatsapp/pgdata"',
    'MEDIA_STORAGE_PATH=".data/whatsapp/media"',
    'AVATAR_STORAGE_PATH=".data/avatars"',
    'WORKBENCH_IMPORTS_PATH=".data/imports"',
    'DATABASE_CLIENT="embedded"',
    `SESSION_MASTER_KEY="${masterKey}"`,
  ]);
  expect(readdirSync(directory)).toEqual([name, `${name}.json`]);
  expect(readdirSync(dataRoot)).toEqual(['.data']);
});

test('what is packed already goes in as it is, all else smaller', async () => {
  const text = 'a'.repeat(100_000);
  const [photo, settings] = [`.data/whatsapp/media/${attachment}.JPG`, '.data/config/pricing.json'];
  const { safety } = openDataRoot({ ...smallestData, [photo]: text, [settings]: text });
  const { path } = await safety.create();
  expect(statSync(path).size).toBeGreaterThan(text.length);
  expect(statSync(path).size).toBeLessThan(1.5 * text.length);
  expect(await unpacked(path)).toMatchObject({ [photo]: text, [settings]: text });
});

test('folders that a setting has moved come back to their usual place; other settings stay as they are', async () => {
  const elsewhere = newDataRoot();
  writeFiles(elsewhere, { 'media/new.jpg': 'new', 'avatars/anna.png': 'anna' });
  const { safety } = openDataRoot(
    {
      '.data/whatsapp/pgdata/PG_VERSION': '19',
      '.data/whatsapp/media/stale.jpg': 'stale',
      '.env': [
        'VELMORA_ZERUDEROR_BIN=C:\\new\\bin',
        `MEDIA_STORAGE_PATH=${elsewhere}/media`,
        'VORN_DATA_ROOT=/somewhere',
      ].join('\n'),
    },
    { environment: { SESSION_MASTER_KEY: masterKey, AVATAR_STORAGE_PATH: join(elsewhere, 'avatars') } },
  );
  const { path } = await safety.create();
  const folder = newDataRoot();
  await unpackBackup(path, folder);
  expect(readFiles(join(folder, '.data'))).toEqual({
    'whatsapp/pgdata/PG_VERSION': '19',
    'whatsapp/media/new.jpg': 'new',
    'avatars/anna.png': 'anna',
    'dev-master.key': masterKey,
  });
  const settings = readEnvFile(join(folder, '.env'));
  expect(Object.keys(settings).slice(0, 3)).toEqual([
    'VELMORA_ZERUDEROR_BIN',
    'MEDIA_STORAGE_PATH',
    'EMBEDDED_DB_PATH',
  ]);
  expect(settings.VELMORA_ZERUDEROR_BIN).toBe('C:\\new\\bin');
});

test.each<[string, Record<string, string>, NodeJS.ProcessEnv, string]>([
  ['no database', { '.data/dev-master.key': masterKey }, {}, '数据库尚未创建，无法备份'],
  ['no key', { '.data/whatsapp/pgdata/PG_VERSION': '19' }, {}, '缺少数据加密密钥，无法创建可恢复备份'],
  ['a short key', smallestData, { SESSION_MASTER_KEY: 'c2hvcnQ=' }, '缺少数据加密密钥，无法创建可恢复备份'],
  [
    'a database on a server',
    { ...smallestData, '.env': 'DATABASE_CLIENT=mysql' },
    {},
    '远程数据库不支持桌面文件备份与恢复，请使用数据库专用工具',
  ],
])('%s is no backup, and leaves nothing behind', async (_, files, environment, message) => {
  const { dataRoot, directory, safety } = openDataRoot(files, { environment });
  const before = readFiles(dataRoot);
  expect(await refusal(safety.create())).toBe(message);
  expect([readFiles(dataRoot), readdirSync(directory)]).toEqual([before, []]);
  expect((await safety.status()).lastBackupError).toBe(message);
});

test('a link in the data, a damaged copy and a folder inside the data end a backup without a trace', async () => {
  const database = async () => {
    throw new Error('damaged');
  };
  const { dataRoot, directory, safety } = openDataRoot(smallestData, { database });
  expect(await refusal(safety.create())).toBe('操作失败，备份包损坏、源文件不可读或目标目录不可写');
  expect(await refusal(safety.create({ directory: join(dataRoot, '.data/whatsapp') }))).toBe(
    '备份目标不能在 .data 内',
  );
  symlinkSync('/', join(dataRoot, '.data/whatsapp/link'));
  expect(await refusal(safety.create())).toBe('数据源含链接，请先移除链接或改为实际文件');
  expect([readdirSync(dataRoot), readdirSync(directory)]).toEqual([['.data'], []]);
});

test('old packages make room, but neither protective ones nor those elsewhere', async () => {
  let minute = 0;
  const now = () => new Date(2026, 0, 5, 9, minute);
  const { dataRoot, directory, safety } = openDataRoot(smallestData, { now });
  mkdirSync(join(dataRoot, 'backup'));
  await safety.saveSettings({ directory, retention: 2 });
  await safety.snapshot(join(dataRoot, 'backup'));
  await safety.snapshot(directory, { prefix: 'pre-restore-' });
  writeFiles(directory, {
    '2026-01-01-0000.zip': 'without its record',
    '2026-01-02-0000.zip': 'of no time',
    '2026-01-02-0000.zip.json': '{"kind":"velmora-whatsapp-backup","version":2,"createdAt":"soon"}',
    'holiday.zip': '',
  });
  for (minute = 1; minute <= 3; minute++) await safety.snapshot(directory);
  await safety.create({ directory, source: '全部数据导出' });
  expect(readdirSync(directory).filter((name) => name.endsWith('.zip'))).toHaveLength(8);
  minute = 5;
  await safety.create();
  const { records } = await safety.status();
  expect(records.map(({ name }) => name)).toEqual([
    '2026-01-05-0905.zip',
    '2026-01-05-0904.zip',
    'pre-restore-2026-01-05-0900.zip',
    '2026-01-05-0900.zip',
  ]);
  expect(readdirSync(directory)).toContain('2026-01-01-0000.zip');
});

test('of two computers with one backup folder, each goes by its own backups and clears no other away', async () => {
  const [office, home] = [openDataRoot(), openDataRoot()];
  const { directory } = office;
  for (const { safety } of [office, home]) await safety.saveSettings({ directory, retention: 1 });
  const { name } = await office.safety.create();
  expect(await home.safety.status()).toMatchObject({
    lastSuccessfulAt: null,
    overdue: true,
    records: [{ name, origin: 'other' }],
  });
  await home.safety.create();
  await home.safety.create();
  expect((await home.safety.status()).records.map(({ origin }) => origin).sort()).toEqual(['other', 'own']);
  expect((await office.safety.status()).records).toContainEqual(
    expect.objectContaining({ name, origin: 'own' }),
  );
});

test('a package that does not say whose it is counts in the program’s own folder alone', async () => {
  const { dataRoot, directory, safety } = openDataRoot();
  const chosen = newDataRoot();
  const createdAt = new Date(2026, 0, 5).toISOString();
  const sideFile = JSON.stringify({ kind: 'velmora-whatsapp-backup', version: 2, createdAt });
  for (const folder of [directory, join(dataRoot, 'backup'), chosen])
    writeFiles(folder, { '2026-01-01-0000.zip': '', '2026-01-01-0000.zip.json': sideFile });
  expect(await safety.status()).toMatchObject({
    lastSuccessfulAt: createdAt,
    records: [{ origin: 'own' }, { origin: 'own' }],
  });
  await safety.saveSettings({ directory: chosen, retention: 1 });
  await safety.create();
  await safety.create();
  expect((await safety.status()).records.map(({ origin }) => origin)).toEqual(['own', 'unknown', 'own']);
});

test('a new backup stays when the clock is put back while it is made', async () => {
  let hour = 8;
  const { directory, safety } = openDataRoot(smallestData, {
    now: () => new Date(2026, 0, 5, hour),
    database: async () => {
      hour = 9;
    },
  });
  await safety.saveSettings({ directory, retention: 1 });
  await safety.create();
  hour = 17;
  const { path } = await safety.create();
  expect((await safety.status()).records).toMatchObject([{ path }]);
});

test('a package that another computer writes in the same minute stays', async () => {
  const progress = (percent: number) => {
    if (percent === 80) writeFiles(directory, { '2026-01-05-0907.zip': 'from elsewhere' });
  };
  const { directory, safety } = openDataRoot(smallestData, { progress });
  expect((await safety.create()).name).toBe('2026-01-05-0907-1.zip');
  expect(readFiles(directory)['2026-01-05-0907.zip']).toBe('from elsewhere');
});

test('what a power cut left half written goes after a day', async () => {
  const { directory, safety } = openDataRoot(smallestData, { now: () => new Date() });
  const [old, young] = ['1', '2'].map((digit) => `2026-01-05-0907.zip.${digit.repeat(36)}.partial`);
  writeFiles(directory, { [old ?? '']: '', [young ?? '']: '' });
  utimesSync(join(directory, old ?? ''), 0, 0);
  const { name } = await safety.create();
  expect(readdirSync(directory).sort()).toEqual([young, name, `${name}.json`].sort());
});

test('the list tells when the last backup is too old, also after the start has made up for it', async () => {
  let day = 0;
  const { dataRoot, directory, safety } = openDataRoot(smallestData, {
    now: () => new Date(2026, 0, 5 + day),
  });
  await safety.create();
  day = 8;
  const later = new DataSafety({
    dataRoot,
    defaultDirectory: directory,
    now: () => new Date(2026, 0, 5 + day),
  });
  expect(await later.status()).toMatchObject({ overdue: true, overdueAtStartup: true, retention: 7 });
  await later.snapshot(directory);
  expect(await later.status()).toMatchObject({ overdue: false, overdueAtStartup: true });
});

test.each([
  ['', 0, '请填写有效目录与 1–100 份保留数'],
  ['', 7.5, '请填写有效目录与 1–100 份保留数'],
  ['missing', 7, '目标目录不可写：路径不存在或设备未连接'],
  ['file', 7, '目标目录不可写：路径不是文件夹'],
  ['link', 7, '目标目录不可写：请直接选择实际目录'],
])('settings with the folder %j and %d backups are refused', async (name, retention, message) => {
  const { directory, safety } = openDataRoot();
  writeFiles(directory, { file: '' });
  symlinkSync(directory, join(directory, 'link'));
  expect(await refusal(safety.saveSettings({ directory: join(directory, name), retention }))).toBe(message);
  expect(await refusal(safety.saveSettings({ directory: 'relative', retention: 7 }))).toMatch(
    /^请填写有效目录/,
  );
});

test('a damaged number of kept backups clears none away', async () => {
  const { dataRoot, safety } = openDataRoot();
  writeFiles(dataRoot, { '.data/config/backup.json': '{"retention":"many"}' });
  await safety.create();
  expect((await safety.status()).records).toHaveLength(1);
});

test('one operation at a time, each with the services paused', async () => {
  const events: string[] = [];
  const { safety } = openDataRoot(smallestData, {
    pause: async () => void events.push('pause'),
    resume: async () => void events.push('resume'),
    progress: (percent, message) => events.push(`${percent} ${message}`),
  });
  const first = safety.create();
  expect(await refusal(safety.create())).toBe('正在执行其他数据操作');
  expect(await refusal(safety.saveSettings({}))).toBe('正在执行数据操作');
  expect(await first).toMatchObject({ restartRequired: false, elapsedMs: expect.any(Number) });
  expect(events.filter((event) => !event.includes('打包'))).toEqual([
    'pause',
    '10 正在检查备份目录',
    '80 正在校验备份',
    '100 备份完成',
    'resume',
  ]);
  expect(events).toContain('75 正在打包文件');
});
