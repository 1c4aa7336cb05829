import { execFileSync, spawnSync } from 'node:child_process';
import { chmodSync, cpSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { preparedDatabase } from '../../server/db/open-database.ts';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { buildDataRoot, smallestData } from '../../test/builders/data-root.ts';
import { DataSafety } from './data-safety.ts';

const inOwnSpace = ['--map-root-user', '--mount'];
/** Linux lets a process have small disks that nobody else sees and that go with it. */
const mayMount = spawnSync('unshare', [...inOwnSpace, 'true']).status === 0;

const film = { ...smallestData, '.data/whatsapp/media/film.mp4': '0'.repeat(8 << 20) };

/** Runs an operation on a data root while a folder is a disk of its own. Gives the user's text and what is on the disk. */
function useDisk(folder: string, mountOptions: string, dataRoot: string, operation: string): string[] {
  const program = `
    import { cpSync, readdirSync, writeFileSync } from 'node:fs';
    import { backupError } from ${JSON.stringify(import.meta.resolve('./backup-error.ts'))};
    import { DataSafety } from ${JSON.stringify(import.meta.resolve('./data-safety.ts'))};
    import { databaseJob } from ${JSON.stringify(import.meta.resolve('../../desktop/database-job.ts'))};
    const [folder, dataRoot] = process.argv.slice(1);
    function fillDisk() {
      try {
        writeFileSync(folder + '/download', Buffer.alloc(100 << 20));
      } catch {}
    }
    let progress = () => {};
    const safety = new DataSafety({
      dataRoot,
      defaultDirectory: folder,
      progress: (percent) => progress(percent),
    });
    const text = await (${operation}).then(() => 'done', backupError);
    console.log(JSON.stringify([text, ...readdirSync(folder)]));`;
  const node = [process.execPath, '--input-type=module', '-e', program, folder, dataRoot];
  const mount = `mount -t tmpfs -o ${mountOptions} disk "$0" && exec "$@"`;
  const command = mountOptions ? [...inOwnSpace, 'sh', '-c', mount, folder, ...node] : ['--user', ...node];
  return JSON.parse(execFileSync('unshare', command, { encoding: 'utf8' }));
}

test.runIf(mayMount).each([
  ['has no room', 'size=66m', 'safety.create()', ['磁盘空间不足：需额外预留 64 MB']],
  [
    'fills up meanwhile',
    'size=90m',
    '(progress = (percent) => percent === 30 && fillDisk(), safety.create())',
    ['磁盘空间不足', 'download'],
  ],
  ['is read-only', 'ro', 'safety.create()', ['目标目录不可写：磁盘为只读']],
  ['is forbidden', '', 'safety.create()', ['权限不足，请选择有写入权限的目录']],
])('a disk for backups that %s', (_, mountOptions, operation, result) => {
  const folder = newDataRoot();
  chmodSync(folder, mountOptions ? 0o700 : 0o500);
  expect(useDisk(folder, mountOptions, buildDataRoot(film), operation)).toEqual(result);
});

test.runIf(mayMount)('a package that is larger than the disk of the data is not even begun', async () => {
  const packages = newDataRoot();
  const source = new DataSafety({ dataRoot: buildDataRoot(film), defaultDirectory: packages });
  const { path } = await source.create();
  const dataRoot = newDataRoot();
  const result = useDisk(dataRoot, 'size=70m', dataRoot, `safety.inspect(${JSON.stringify(path)})`);
  expect(result).toEqual(['磁盘空间不足：无法解包']);
});

test.runIf(mayMount)('a disk that a merge fills', () => {
  const [database, media] = ['.data/whatsapp/pgdata', '.data/whatsapp/media/film.mp4'];
  const source = buildDataRoot({ [media]: '' });
  cpSync(preparedDatabase, join(source, database), { recursive: true });
  truncateSync(join(source, media), 1 << 30);
  const merge = `(
    cpSync(${JSON.stringify(join(source, database))}, folder + '/${database}', { recursive: true }),
    databaseJob({ executable: process.execPath, environment: {} })('merge', folder, dataRoot)
  )`;
  expect(useDisk(newDataRoot(), 'size=300m', source, merge)).toEqual(['磁盘空间不足', '.data']);
});

test('a drive that is gone', async () => {
  const drive = join(newDataRoot(), 'drive');
  const safety = new DataSafety({ dataRoot: buildDataRoot(), defaultDirectory: drive });
  await expect(safety.create()).rejects.toMatchObject({ code: 'ENOENT' });
  expect((await safety.status()).lastBackupError).toBe('目标目录不可写：路径不存在或设备未连接');
});
