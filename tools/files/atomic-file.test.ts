import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs, { mkdir, mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { createFileOnce, renameOver, writeFileAtomically } from './atomic-file.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'atomic-file-'));
});
afterAll(() => rm(folder, { recursive: true }));

test('a writer killed at any moment leaves one whole content', async () => {
  const file = join(folder, 'killed', 'queue.json');
  const length = 4_000_000;
  const writer = `
    import { writeFileAtomically } from ${JSON.stringify(import.meta.resolve('./atomic-file.ts'))};
    for (let turn = 0; ; turn++) {
      await writeFileAtomically(${JSON.stringify(file)}, String(turn % 10).repeat(${length}));
      if (turn === 0) console.log('written');
    }`;
  for (let round = 0; round < 12; round++) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', writer]);
    await once(child.stdout, 'data');
    await delay(round * 3);
    child.kill('SIGKILL');
    await once(child, 'exit');
    const content = await readFile(file, 'utf8');
    expect(content.length).toBe(length);
    expect(content === content.charAt(0).repeat(length)).toBe(true);
  }
});

test('a written file is private, and a failed write leaves nothing behind', async () => {
  const file = join(folder, 'new', 'folder', 'settings.json');
  await writeFileAtomically(file, '{}');
  if (process.platform !== 'win32') expect((await stat(file)).mode & 0o777).toBe(0o600);

  const taken = join(folder, 'taken');
  await mkdir(join(taken, 'target', 'not-empty'), { recursive: true });
  await expect(writeFileAtomically(join(taken, 'target'), 'text')).rejects.toThrow();
  expect(await readdir(taken)).toEqual(['target']);
});

test('createFileOnce never touches an existing file', async () => {
  const file = join(folder, 'once', 'token');
  expect(createFileOnce(file, 'first')).toBe(true);
  expect(createFileOnce(file, 'second')).toBe(false);
  expect(await readFile(file, 'utf8')).toBe('first');
  expect(await readdir(join(folder, 'once'))).toEqual(['token']);
});

test('on Windows a folder waits until a virus scanner has seen its files; a file does not wait for long', async () => {
  const { rename } = fs;
  let attempts = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => attempts * 5000);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  vi.spyOn(fs, 'rename').mockImplementation(async (...names) => {
    attempts += 1;
    if (attempts !== 6) throw Object.assign(new Error('held'), { code: 'EPERM' });
    return rename(...names);
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  const [draft, database] = [join(folder, 'database.new'), join(folder, 'database')];
  await mkdir(draft);
  await renameOver(draft, database);
  expect(await readdir(database)).toEqual([]);

  const file = join(database, 'PG_VERSION');
  await expect(writeFileAtomically(file, '19')).rejects.toThrow('held');
  expect(attempts).toBe(7);
});
