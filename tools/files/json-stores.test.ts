import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, describe, expect, test } from 'vitest';
import { LocalRecords } from './local-records.ts';
import { OwnerJsonFile } from './owner-json-file.ts';

const folders: string[] = [];
let folder: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'json-stores-'));
  folders.push(folder);
  file = join(folder, 'config', 'store.json');
});
afterAll(() => Promise.all(folders.map((path) => rm(path, { recursive: true }))));

/** From now on every write fails: a file stands where the store's folder was. */
async function blockWrites() {
  await rm(join(folder, 'config'), { recursive: true });
  await writeFile(join(folder, 'config'), '');
}

test.each([
  ['OwnerJsonFile', () => new OwnerJsonFile({ path: file, parse: String, unreadable: '' }).load()],
  ['LocalRecords', () => new LocalRecords(file).all()],
])('%s removes what killed writers have left of its file, and nothing else', async (_, load) => {
  await mkdir(join(folder, 'config'));
  const kept = ['other.json', `other.json.${randomUUID()}.tmp`, 'store.json.old.tmp'].sort();
  for (const name of [...kept, `store.json.${randomUUID()}.tmp`]) {
    await writeFile(join(folder, 'config', name), '');
  }
  await load();
  expect((await readdir(join(folder, 'config'))).sort()).toEqual(kept);
});

describe('OwnerJsonFile', () => {
  interface Entry {
    counts: number[];
  }
  function openStore(path: string | undefined = file) {
    return new OwnerJsonFile<Entry>({
      path,
      parse: (value) => ({ counts: (value as Entry).counts.map(Number) }),
      unreadable: '配置无法读取',
      unwritable: () => new Error('无法保存配置'),
    });
  }
  const add = (count: number) => (entry: Entry | undefined) => ({
    counts: [...(entry?.counts ?? []), count],
  });

  test('changes asked for at once build on each other, and another start reads them', async () => {
    const store = openStore();
    await store.load();
    const changes = [1, 2, 3].map((count) => store.change('u_admin', add(count)));
    expect(store.read('u_admin')).toBeUndefined();
    await Promise.all([...changes, store.change('__proto__', add(4)), store.change('gone', add(5))]);
    await store.change('gone', () => undefined);

    const next = openStore();
    await next.load();
    expect(next.read('u_admin')).toEqual({ counts: [1, 2, 3] });
    expect(next.read('__proto__')).toEqual({ counts: [4] });
    for (const absent of ['gone', 'constructor']) expect(next.read(absent)).toBeUndefined();
    expect(JSON.parse(await readFile(file, 'utf8'))).toMatchObject({ version: 1, owners: { u_admin: {} } });
  });

  test('a refused or failed change leaves the memory as it was', async () => {
    const store = openStore();
    await store.load();
    await store.change('u_admin', add(1));
    const refusal = store.change('u_admin', (entry) => {
      entry?.counts.push(2);
      throw new Error('refused');
    });
    const neighbour = store.change('u_admin', add(3));
    await expect(refusal).rejects.toThrow('refused');
    await neighbour;
    await blockWrites();
    await expect(store.change('u_admin', add(4))).rejects.toThrow('无法保存配置');
    expect(store.read('u_admin')).toEqual({ counts: [1, 3] });
  });

  test.each([
    '',
    'null',
    '{"version":2,"owners":{}}',
    '{"version":1,"owners":[]}',
    '{"version":1,"owners":{"u_admin":{}}}',
  ])('the unreadable file %j stops the start and is never overwritten', async (content) => {
    await mkdir(join(folder, 'config'));
    await writeFile(file, content);
    const store = openStore();
    await expect(store.load()).rejects.toThrow('配置无法读取');
    await expect(store.change('u_admin', add(1))).rejects.toThrow('has not been loaded');
    expect(await readFile(file, 'utf8')).toBe(content);
  });
});

describe('LocalRecords', () => {
  test('updates build on each other, all() sees those asked for before it, another store reads them', async () => {
    const records = new LocalRecords<number[]>(file);
    expect((await records.all()).size).toBe(0);
    void records.update('batch', (numbers = []) => [...numbers, 1]);
    void records.update('batch', (numbers = []) => [...numbers, 2]);
    void records.set('__proto__', [3]);
    const expected = [
      ['batch', [1, 2]],
      ['__proto__', [3]],
    ];
    expect([...(await records.all())]).toEqual(expected);
    expect([...(await new LocalRecords(file).all())]).toEqual(expected);
    expect(await readFile(file, 'utf8')).toBe('{"batch":[1,2],"__proto__":[3]}');

    await blockWrites();
    await expect(records.set('batch', [])).rejects.toThrow();
    await expect(records.remove(() => true)).rejects.toThrow();
    expect([...(await records.all())]).toEqual(expected);
  });

  test.each([
    ['[]', '本地任务状态文件格式异常'],
    ['null', '本地任务状态文件格式异常'],
    ['{"cut', /JSON/],
  ])('a file holding %s fails every operation and stays', async (content, message) => {
    await mkdir(join(folder, 'config'));
    await writeFile(file, content);
    const records = new LocalRecords(file);
    await expect(records.set('id', 1)).rejects.toThrow(message);
    await expect(records.all()).rejects.toThrow(message);
    expect(await readFile(file, 'utf8')).toBe(content);
  });

  test('without a path nothing is written', async () => {
    const records = new LocalRecords<number>(undefined);
    await records.set('id', 1);
    await records.set('other', 2);
    await records.remove((id, value) => id === 'other' && value === 2);
    expect([...(await records.all())]).toEqual([['id', 1]]);
  });
});
