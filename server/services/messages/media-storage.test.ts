import { mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MediaStorageService } from './media-storage.ts';

const uuid = '0b7c0a0e-9a53-4a53-8d0c-1f6d0a4f6b11';

test('keeps copies under names of its own, for the owner only', async () => {
  const parent = await mkdtemp(join(tmpdir(), 'quorvel-media-'));
  onTestFinished(() => rm(parent, { recursive: true }));
  const folder = join(parent, 'whatsapp', 'media');
  const media = new MediaStorageService(folder);
  for (const [fileName, extension] of [
    ['Preisliste.PDF', '.pdf'],
    ['archive.tar.gz', '.gz'],
    ['../../etc/passwd', ''],
    ['报价.表格', ''],
    ['.env', ''],
    ['notes.elevenchars', ''],
  ] as const) {
    const storageKey = await media.save(Buffer.from(fileName), fileName);
    expect(storageKey.slice(36)).toBe(extension);
    expect(await readFile(media.resolve(storageKey), 'utf8')).toBe(fileName);
    expect((await stat(media.resolve(storageKey))).mode & 0o777).toBe(0o600);
    await media.remove(storageKey);
    await media.remove(storageKey);
  }
  expect(await readdir(folder)).toEqual([]);
  expect((await stat(folder)).mode & 0o777).toBe(0o700);
});

test.each([
  `../${uuid}`,
  uuid.toUpperCase(),
  uuid.slice(1),
  `${uuid}0`,
  `${uuid}.abcdefghijk`,
  `${uuid}\n`,
  '',
])('refuses %j as a key', (storageKey) => {
  const media = new MediaStorageService('/media');
  expect(() => media.resolve(storageKey)).toThrow('Invalid media storage key');
});
