import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { buildDataRoot, readFiles, smallestData } from '../../test/builders/data-root.ts';
import { backupError } from './backup-error.ts';
import { DataSafety } from './data-safety.ts';

interface HostilePackage {
  /** Added to a sound package, without an entry in its inventory. */
  extra?: Record<string, string>;
  extraMode?: number;
  compress?: boolean;
  /** Changes the manifest before it is packed. */
  manifest?: Record<string, unknown>;
  /** Changes the first item of the inventory. */
  item?: Record<string, unknown>;
  missing?: string;
  /** Exchanges bytes of the finished file: the usual writer makes no unsafe names. */
  exchange?: [from: string, to: string];
}

async function writePackage(file: string, given: HostilePackage): Promise<void> {
  const zip = new ZipFile();
  const files = Object.entries(smallestData).filter(([name]) => name !== given.missing);
  const inventory = files.map(([name, content]) => {
    const sha256 = createHash('sha256').update(content).digest('hex');
    return { name, size: content.length, sha256 };
  });
  if (given.item) Object.assign(inventory[0] ?? {}, given.item);
  const manifest = {
    kind: 'velmora-whatsapp-backup',
    version: 2,
    appVersion: '1.4.9',
    database: 'embedded',
    createdAt: '2026-01-05T01:07:00.000Z',
    source: '手动备份',
    inventory,
    ...given.manifest,
  };
  const options = { compress: given.compress ?? false };
  for (const [name, content] of files) zip.addBuffer(Buffer.from(content), name, options);
  for (const [name, content] of Object.entries(given.extra ?? {})) {
    zip.addBuffer(Buffer.from(content), name, { ...options, mode: given.extraMode ?? 0o100_600 });
  }
  if (given.missing !== 'backup.json')
    zip.addBuffer(Buffer.from(JSON.stringify(manifest)), 'backup.json', options);
  zip.end();
  const bytes = (await buffer(zip.outputStream)).toString('latin1');
  const [from, to] = given.exchange ?? ['', ''];
  writeFileSync(file, from ? bytes.replaceAll(from, to) : bytes, 'latin1');
}

const unsafe = '备份包含非法路径或链接';
const damaged = '操作失败，备份包损坏、源文件不可读或目标目录不可写';
const invalid = '备份清单无效';
const incompatible = '备份版本不兼容，请使用对应版本的软件';
const named = (name: string): HostilePackage => ({
  extra: { ['x'.repeat(name.length)]: '' },
  exchange: ['x'.repeat(name.length), name],
});

test.each<[string, HostilePackage, string]>([
  ['a way out of the folder', named('.data/../../evil'), unsafe],
  ['an absolute path', named('/etc/evil.conf'), unsafe],
  ['a backslash', named('.data\\..\\..\\evil'), unsafe],
  ['a drive', named('C:/evil.txt'), unsafe],
  ['a NUL', named('.data/evil\0.txt'), unsafe],
  ['a final dot', named('.data/evil./file'), unsafe],
  ['a leading space', named('.data/ evil/file'), unsafe],
  ['a device', named('.data/AUX.txt'), unsafe],
  ['a link', { extra: { '.data/link': '/etc' }, extraMode: 0o120_777 }, unsafe],
  [
    'one name twice',
    { extra: { '.DATA/dev-master.key': '' }, exchange: ['.DATA/', '.Data/'] },
    '备份包含重复路径',
  ],
  [
    'a file that is a folder too',
    { extra: { '.data/dev-master.key/x': '' }, exchange: ['key/x', 'key//'] },
    '备份包含重复路径',
  ],
  ['any other ZIP file', named('notes.txt.zip'), '备份包含未知顶层文件'],
  ['an unlisted file', { extra: { '.data/evil': '' } }, '备份包有未校验的文件'],
  ['no manifest', { missing: 'backup.json' }, damaged],
  ['no database', { missing: '.data/whatsapp/pgdata/PG_VERSION' }, '备份缺少数据库'],
  ['no key', { missing: '.data/dev-master.key' }, '备份缺少数据解密密钥，不能安全恢复'],
  ['an older form', { manifest: { version: 1 } }, incompatible],
  ['another database', { manifest: { database: 'mysql' } }, incompatible],
  ['an inventory that is no list', { manifest: { inventory: {} } }, incompatible],
  ['a time that is none', { manifest: { createdAt: {} } }, invalid],
  ['a hash in capitals', { item: { sha256: 'A'.repeat(64) } }, invalid],
  ['an item without its file', { item: { name: '.data/missing' } }, invalid],
  ['an item that leads out', { item: { name: '.data/../../evil' } }, invalid],
  ['changed bytes', { item: { sha256: 'a'.repeat(64) } }, '备份文件校验失败，当前数据未修改'],
  ['another size', { item: { size: 1 } }, '备份文件校验失败，当前数据未修改'],
  ['a newer version', { manifest: { appVersion: '1.4.10' } }, '备份由更新版本创建，请先升级软件'],
  ['a newer generation', { manifest: { appVersion: '2.0.0' } }, '备份由更新版本创建，请先升级软件'],
  ['a version of two parts', { manifest: { appVersion: '1.4' } }, '备份版本格式错误'],
  [
    'more bytes than it tells',
    { extra: { '.data/bomb': '0'.repeat(1000) }, compress: true, exchange: ['\xe8\x03\0\0', '\x10\0\0\0'] },
    damaged,
  ],
  ['a damaged directory', { exchange: ['PK\x01\x02', 'PK\x00\x00'] }, damaged],
  ['a torn file', { exchange: ['PK\x05\x06', 'PK\x00\x00'] }, damaged],
])('a package with %s is refused and changes nothing', async (_, given, message) => {
  const dataRoot = buildDataRoot();
  const folder = newDataRoot();
  mkdirSync(join(folder, 'data'));
  const file = join(folder, 'package.zip');
  await writePackage(file, given);
  const before = readFiles(dataRoot);
  const safety = new DataSafety({ dataRoot, version: '1.4.9', defaultDirectory: folder });
  const shown = await safety.inspect(file).then(
    () => 'accepted',
    (error) => backupError(error),
  );
  expect(shown).toBe(message);
  expect([readFiles(dataRoot), readdirSync(folder)]).toEqual([before, ['data', 'package.zip']]);
});

test.each(['1.4.9', '1.3.99', '0.10.0'])(
  'a package of version %s is accepted by 1.4.9',
  async (appVersion) => {
    const dataRoot = newDataRoot();
    const file = join(newDataRoot(), 'package.zip');
    await writePackage(file, { manifest: { appVersion } });
    const safety = new DataSafety({ dataRoot, version: '1.4.9' });
    expect(await safety.inspect(file)).toEqual({
      file,
      name: 'package.zip',
      createdAt: '2026-01-05T01:07:00.000Z',
      version: appVersion,
      source: '手动备份',
      hasData: false,
    });
    expect(readdirSync(dataRoot)).toEqual([]);
  },
);
