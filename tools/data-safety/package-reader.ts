import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { type Entry, openPromise } from 'yauzl';
import { z } from 'zod';
import { instantSchema } from '../../shared/ids.ts';
import { SideBySide } from '../side-by-side.ts';
import { BackupRefusal } from './backup-error.ts';
import { BACKUP_KIND, type BackupManifest, sourceSchema } from './backup-manifest.ts';
import { databaseMark, masterKeyFile } from './package-contents.ts';
import { DISK_RESERVE_BYTES, freeBytes, inside, writable } from './work-folders.ts';

const MAX_ENTRIES = 200_000;
const MAX_BYTES = 100 * 1024 ** 3;
/** It is read as a whole. */
const MAX_MANIFEST_BYTES = 128 * 1024 ** 2;
const FILE_TYPE_MASK = 0xf000;
const REGULAR_FILE = 0x8000;
const FOLDER = 0x4000;

/** Windows takes such a name for a device, whatever its ending. */
const deviceName = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** An open ZIP file, whose entries are read one at a time. */
interface BackupReader {
  entries: AsyncIterable<Entry>;
  read(entry: Entry): Promise<Readable>;
  /** Ends when the file is closed: Windows renames and removes no open one. */
  close(): Promise<void>;
}

export async function openBackup(file: string): Promise<BackupReader> {
  // Decoded, the names would come without the backslashes and dots that are to be refused.
  const zip = await openPromise(file, { decodeStrings: false, autoClose: false });
  const closed = new Promise((resolve) => zip.once('close', resolve));
  return {
    entries: zip.eachEntry(),
    read: (entry) => zip.openReadStreamPromise(entry),
    close: async () => {
      zip.close();
      await closed;
    },
  };
}

/**
 * Unpacks a package into an empty folder. It may come from anywhere, so every name, type, size and hash is checked, and
 * nothing is written outside the folder.
 */
export async function unpackBackup(file: string, destination: string): Promise<BackupManifest> {
  const unpacked = await unpackEntries(file, destination);
  if (!unpacked.has('backup.json')) throw new Error('The package has no manifest');
  const text = await readFile(join(destination, 'backup.json'), 'utf8');
  const manifest = readManifest(JSON.parse(text));
  checkInventory(manifest.inventory, unpacked);
  return manifest;
}

interface Content {
  size: number;
  sha256: string;
}

/** Gives what each file holds. */
async function unpackEntries(file: string, destination: string): Promise<Map<string, Content>> {
  await writable(destination);
  const free = await freeBytes(destination);
  const backup = await openBackup(file);
  const unpacked = new Map<string, Content>();
  const places = new Set<string>();
  const folders = new Set<string>();
  const writing = new SideBySide();
  let bytes = 0;
  try {
    for await (const entry of backup.entries) {
      const name = entry.fileNameRaw.toString('utf8');
      refuseUnsafeName(name, (entry.externalFileAttributes >>> 16) & FILE_TYPE_MASK);
      const place = placeOf(name);
      if (places.has(place)) throw new BackupRefusal('备份包含重复路径');
      places.add(place);
      bytes += entry.uncompressedSize;
      if (bytes + DISK_RESERVE_BYTES > free) throw new BackupRefusal('磁盘空间不足：无法解包');
      const isManifestTooLarge = name === 'backup.json' && entry.uncompressedSize > MAX_MANIFEST_BYTES;
      if (places.size > MAX_ENTRIES || bytes > MAX_BYTES || isManifestTooLarge) {
        throw new BackupRefusal('备份包超出安全大小限制');
      }
      if (!name.startsWith('.data/') && name !== '.env' && name !== 'backup.json') {
        throw new BackupRefusal('备份包含未知顶层文件');
      }
      const target = join(destination, name);
      if (!inside(destination, target)) throw new BackupRefusal('备份路径越界');
      const isFolder = name.endsWith('/');
      const folder = isFolder ? resolve(target) : dirname(target);
      if (!folders.has(folder)) await mkdir(folder, { recursive: true });
      folders.add(folder);
      if (isFolder) continue;
      await writing.begin(async () => unpacked.set(name, await writeEntry(await backup.read(entry), target)));
    }
    await writing.settled();
    return unpacked;
  } finally {
    await writing.settled().catch(() => {});
    await backup.close();
  }
}

async function writeEntry(bytes: Readable, target: string): Promise<Content> {
  const hash = createHash('sha256');
  let size = 0;
  async function* measured(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      hash.update(chunk);
      size += chunk.length;
      yield chunk;
    }
  }
  await pipeline(bytes, measured, createWriteStream(target, { flags: 'wx', mode: 0o600 }));
  return { size, sha256: hash.digest('hex') };
}

/** Names with the same place would be one file on some computers. */
function placeOf(name: string): string {
  return name.toLowerCase().replaceAll(/\/+/g, '/').replace(/\/$/, '');
}

function refuseUnsafeName(name: string, type: number): void {
  // A final dot also tells "." and "..".
  const isUnsafePart = (part: string) => /^ |[ .]$/.test(part) || deviceName.test(part);
  const isUnsafe =
    name === '' ||
    /[\\:\0]/.test(name) ||
    name.startsWith('/') ||
    name.split('/').some(isUnsafePart) ||
    (type !== 0 && type !== REGULAR_FILE && type !== FOLDER);
  if (isUnsafe) throw new BackupRefusal('备份包含非法路径或链接');
}

const headerSchema = z.looseObject({
  kind: z.literal(BACKUP_KIND),
  version: z.literal(2),
  database: z.literal('embedded'),
  inventory: z.array(z.unknown()),
});

const itemSchema = z.object({
  name: z.string(),
  size: z.int(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
});

const manifestSchema = z.object({
  ...headerSchema.shape,
  directories: z.array(z.string()).default([]),
  appVersion: z.string().catch(''),
  createdAt: instantSchema,
  source: sourceSchema,
  inventory: z.array(itemSchema),
});

function readManifest(content: unknown): BackupManifest {
  if (!headerSchema.safeParse(content).success) {
    throw new BackupRefusal('备份版本不兼容，请使用对应版本的软件');
  }
  const { data } = manifestSchema.safeParse(content);
  if (!data) throw new BackupRefusal('备份清单无效');
  return data;
}

function checkInventory(
  inventory: BackupManifest['inventory'],
  unpacked: ReadonlyMap<string, Content>,
): void {
  const names = new Set([...unpacked.keys()].map((name) => name.toLowerCase()));
  const listed = new Set(['backup.json']);
  for (const { name, size, sha256 } of inventory) {
    if (listed.has(name) || !names.has(name.toLowerCase())) throw new BackupRefusal('备份清单无效');
    const content = unpacked.get(name);
    if (content?.size !== size || content.sha256 !== sha256) {
      throw new BackupRefusal('备份文件校验失败，当前数据未修改');
    }
    listed.add(name);
  }
  if ([...unpacked.keys()].some((name) => !listed.has(name))) {
    throw new BackupRefusal('备份包有未校验的文件');
  }
  if (!listed.has(databaseMark)) throw new BackupRefusal('备份缺少数据库');
  if (!listed.has(masterKeyFile)) throw new BackupRefusal('备份缺少数据解密密钥，不能安全恢复');
}
