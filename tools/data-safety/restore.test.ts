import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync, rmSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { buildDataRoot, masterKey, readFiles, writeFiles } from '../../test/builders/data-root.ts';
import { live, openRestore, stateOf } from '../../test/builders/restore.ts';
import { runBackup } from '../directory-backup.ts';
import { readEnvFile } from '../files/env-file.ts';
import { acquireInstanceLock } from '../runtime/instance-lock.ts';
import { BackupRefusal, backupError } from './backup-error.ts';
import { DataSafety, type DataSafetyOptions } from './data-safety.ts';
import { isSwapUnsettled } from './directory-swap.ts';

/** Restores in a process that kills itself before its nth change on disk since the swap began, or at a percentage. */
async function restoreUntil(
  dataRoot: string,
  folder: string,
  path: string,
  end: { change?: number; percent?: number },
) {
  const program = `
    import fs from 'node:fs/promises';
    import { syncBuiltinESMExports } from 'node:module';
    import { DataSafety } from ${JSON.stringify(import.meta.resolve('./data-safety.ts'))};
    const end = () => process.kill(process.pid, 'SIGKILL');
    let isSwapping = false;
    let changes = 0;
    for (const name of ['mkdir', 'writeFile', 'rename', 'rm', 'rmdir']) {
      const change = fs[name];
      fs[name] = (...input) => {
        if (isSwapping && ++changes === ${end.change}) end();
        return change(...input);
      };
    }
    syncBuiltinESMExports();
    const progress = (percent) => {
      if (percent === ${end.percent}) end();
      isSwapping ||= percent === 95;
    };
    const [dataRoot, defaultDirectory, path] = process.argv.slice(1);
    await new DataSafety({ dataRoot, defaultDirectory, progress }).restore(path);
    console.log(changes);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', program, dataRoot, folder, path], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [output] = await Promise.all([text(child.stdout), once(child, 'exit')]);
  return output === '' ? undefined : Number(output);
}

test.each([
  ['with settings', live],
  ['without settings', { ...live, '.env': undefined }],
])('killed before any change of the swap, a restore %s leaves all old data or all new', async (_, given) => {
  const before = Object.fromEntries(Object.entries(given).filter(([, content]) => content !== undefined));
  const { folder, path } = await openRestore();
  const changes = await restoreUntil(buildDataRoot(before as typeof live), folder, path, {});
  expect(changes).toBeGreaterThan(8);

  const states = await Promise.all(
    Array.from({ length: changes ?? 0 }, async (_, index) => {
      const dataRoot = buildDataRoot(before as typeof live);
      expect(await restoreUntil(dataRoot, folder, path, { change: index + 1 })).toBeUndefined();
      await new DataSafety({ dataRoot }).recover();
      const restoredAside = (name: string) => name.startsWith('.restore-failed-');
      await expect
        .poll(() =>
          readdirSync(dataRoot).filter((name) => /^\.(restore|backup)-/.test(name) && !restoredAside(name)),
        )
        .toEqual([]);
      for (const name of readdirSync(dataRoot).filter(restoredAside))
        rmSync(join(dataRoot, name), { recursive: true });
      return stateOf(dataRoot, before as typeof live);
    }),
  );
  expect(states.join(' ')).toMatch(/^(old )+(new ?)+$/);
});

test.each([5, 20, 75, 80, 95])('killed at %i %, a restore has changed nothing', async (percent) => {
  const { dataRoot, folder, path } = await openRestore();
  expect(await restoreUntil(dataRoot, folder, path, { percent })).toBeUndefined();
  await new DataSafety({ dataRoot }).recover();
  await expect.poll(() => readdirSync(dataRoot)).toEqual(['.data', '.env']);
  expect(stateOf(dataRoot, live)).toBe('old');
});

test('the package becomes the data, what belongs to this computer stays, and only a restart goes on', async () => {
  const events: string[] = [];
  const { dataRoot, folder, path, safety } = await openRestore(
    { ...live, '.data/whatsapp/media/log.log': 'no attachment' },
    { pause: async () => void events.push('pause'), resume: async () => void events.push('resume') },
  );
  const { preRestore, ...result } = await safety.restore(path);
  expect(result).toMatchObject({ mode: 'overwrite', restartRequired: true, createdAt: expect.any(String) });
  expect([events, stateOf(dataRoot, live)]).toEqual([['pause'], 'new']);
  expect(readFiles(dataRoot)).toMatchObject({
    '.data/config/backup.json': '{"retention":3}',
    '.data/config/installation-id': 'live',
    '.data/runtime.json': '{}',
  });
  expect(readdirSync(dataRoot)).toEqual(['.data', '.env']);
  expect(await safety.status()).toMatchObject({ restartRequired: true, busy: false, lastBackupError: null });
  expect((await safety.status()).records).toContainEqual(
    expect.objectContaining({ path: preRestore?.path, preRestore: true, source: '恢复前保护备份' }),
  );
  await expect(safety.create()).rejects.toThrow('请先重启应用');
  await expect(safety.inspect(path)).rejects.toThrow('正在执行数据操作或等待重启');

  // The protective package brings the former data back.
  await new DataSafety({ dataRoot, defaultDirectory: folder }).restore(preRestore?.path ?? '');
  expect(readFiles(dataRoot)).toMatchObject({ '.data/whatsapp/media/live.jpg': 'live' });
});

test('attachments without their database are not replaced, since no backup of them can be made', async () => {
  const broken = { '.data/dev-master.key': masterKey, '.data/whatsapp/media/live.jpg': 'live' };
  const { dataRoot, path, safety } = await openRestore(broken);
  await expect(safety.restore(path)).rejects.toThrow('数据库尚未创建，无法备份');
  expect(stateOf(dataRoot, broken)).toBe('old');
});

test('sends that waited in the package are not sent again, and those of the replaced data come along', async () => {
  const [waiting, doubtful] = [
    { id: 'a:1', state: 'queued', command: { buffer: 'dmFsdmU=', caption: 'Valve' } },
    { id: 'a:2', state: 'unknown', command: { buffer: 'cHVtcA==' } },
  ];
  const queue = JSON.stringify({ version: 2, jobs: [waiting], failed: [doubtful], history: [] });
  const { dataRoot, folder, safety } = await openRestore({ ...live, '.data/config/send-queue.json': queue });
  const { path } = await safety.snapshot(folder);
  writeFiles(dataRoot, { '.data/config/send-queue.json': 'replaced' });
  await safety.restore(path);
  const restored = readFiles(dataRoot);
  expect(restored['.data/config/replaced-sends/send-queue.json']).toBe('replaced');
  expect(JSON.parse(restored['.data/config/send-queue.json'] ?? '')).toEqual({
    version: 2,
    jobs: [],
    failed: [doubtful, { ...waiting, state: 'unknown', reason: '发送状态未确认，请人工核对' }],
    history: [],
  });
});

test.each([
  ['with everything in its place', {}, 'CRM_BASE_URL=live'],
  [
    'with a folder moved elsewhere',
    { MEDIA_STORAGE_PATH: 'elsewhere' },
    'CRM_BASE_URL="live"\nEMBEDDED_DB_PATH=".data/whatsapp/pgdata"\nMEDIA_STORAGE_PATH=".data/whatsapp/media"\n' +
      'AVATAR_STORAGE_PATH=".data/avatars"\nWORKBENCH_IMPORTS_PATH=".data/imports"',
  ],
])('a merge works on a complete copy of the live data, %s', async (_, environment, env) => {
  const jobs: unknown[] = [];
  const omitted = { sales: 1, requirements: 0 };
  const { dataRoot, path, safety } = await openRestore(
    { ...live, 'elsewhere/live.jpg': 'live' },
    {
      environment,
      database: async (action, target, source) => {
        if (action === 'merge' && source) jobs.push(readFiles(target), readFiles(source));
        return { omitted };
      },
    },
  );
  expect(await safety.restore(path, 'merge')).toMatchObject({ omitted });
  const {
    '.env': _env,
    '.data/logs/shell.log': _log,
    '.data/config/backup.json': _settings,
    '.data/config/installation-id': _id,
    '.data/runtime.json': _runtime,
    ...data
  } = live;
  expect(jobs).toEqual([
    { ...data, '.env': env, '.data/config/': '' },
    expect.objectContaining({ '.data/whatsapp/media/packed.jpg': 'packed' }),
  ]);
  expect(readFiles(dataRoot)).toMatchObject({
    '.env': env,
    '.data/config/backup.json': live['.data/config/backup.json'],
  });
});

test('damaged data does not stand in the way of its own repair, but nothing is merged into it', async () => {
  const database: DataSafetyOptions['database'] = async (_, target) => {
    if (target.includes('.backup-check-')) throw new BackupRefusal('数据库损坏');
  };
  const { dataRoot, path, log, safety } = await openRestore(live, { database });
  await expect(safety.restore(path, 'merge')).rejects.toThrow('数据库损坏');
  expect(stateOf(dataRoot, live)).toBe('old');
  await safety.restore(path);
  expect(stateOf(dataRoot, live)).toBe('new');
  expect(log).toContain('the data saved before the restore is unsound');
});

test.each(['after-old-moved', 'before-commit'])(
  'a disk that is full %s gets the old data back, and the services start again',
  async (at) => {
    const resume = vi.fn(async () => {});
    const refuse = async () => {
      throw Object.assign(new Error('full'), { code: 'ENOSPC' });
    };
    const fault = async (step: string) => {
      if (step !== at) return;
      // From now on there is no room for a folder either.
      replaceInFs('mkdtemp', refuse);
      await refuse();
    };
    const { dataRoot, path, safety } = await openRestore(live, { fault, resume });
    expect(await safety.restore(path).catch(backupError)).toBe('磁盘空间不足');
    expect([stateOf(dataRoot, live), resume.mock.calls.length, safety.restartRequired]).toEqual([
      'old',
      1,
      false,
    ]);
  },
);

function replaceInFs<Name extends 'rename' | 'mkdtemp'>(name: Name, replacement: (typeof fs)[Name]): void {
  const original = fs[name];
  fs[name] = replacement;
  syncBuiltinESMExports();
  onTestFinished(() => {
    fs[name] = original;
    syncBuiltinESMExports();
  });
}

/** Lets one rename fail, as a program does that holds a file in the folder. */
function failRename(isMeant: (from: string, to: string) => boolean): void {
  const { rename } = fs;
  let hasFailed = false;
  replaceInFs('rename', async (from, to) => {
    if (hasFailed || !isMeant(String(from), String(to))) return rename(from, to);
    hasFailed = true;
    throw Object.assign(new Error('held'), { code: 'EBUSY' });
  });
}

test('when the old data cannot be put back, the services wait for the restart that does it', async () => {
  const resume = vi.fn(async () => {});
  const fault = async () => {
    throw new Error('interrupted');
  };
  const { dataRoot, path, safety } = await openRestore(live, { fault, resume });
  failRename((from) => from.includes('.restore-old-'));
  const message = '源文件被占用，请关闭占用程序后重试';
  expect(await safety.restore(path).catch(backupError)).toBe(message);
  expect(await safety.status()).toMatchObject({ restartRequired: true, lastBackupError: message });
  expect(resume).not.toHaveBeenCalled();
  await new DataSafety({ dataRoot }).recover();
  expect(stateOf(dataRoot, live)).toBe('old');
});

test('a restore whose clean-up fails has succeeded, and a later start cleans up', async () => {
  const { dataRoot, path, log, safety } = await openRestore();
  failRename((_, to) => to.includes('.restore-replaced-'));
  expect(await safety.restore(path)).toMatchObject({ restartRequired: true });
  expect(log).toContain('restore committed; old-file cleanup deferred to next start');
  failRename((_, to) => to.includes('.restore-replaced-'));
  await new DataSafety({ dataRoot }).recover();
  expect([await isSwapUnsettled(dataRoot), stateOf(dataRoot, live)]).toEqual([false, 'new']);
  await new DataSafety({ dataRoot }).recover();
  await expect.poll(() => readdirSync(dataRoot)).toEqual(['.data', '.env']);
  expect(stateOf(dataRoot, live)).toBe('new');
});

test('a journal that leads elsewhere moves nothing, and neither does a start beside a running server', async () => {
  const root = buildDataRoot({ ...live, '.restore-old-1/.data/file': 'old' });
  const journal = {
    old: join(root, '.restore-old-1'),
    stage: join(root, '.restore-stage-1'),
    hadEnv: true,
    committed: false,
  };
  const recover = () => new DataSafety({ dataRoot: root }).recover();
  for (const old of [newDataRoot(), join(root, '.data'), join(root, '.restore-old-1/.data')]) {
    writeFiles(root, { '.restore-journal.json': JSON.stringify({ ...journal, old }) });
    await expect(recover()).rejects.toThrow('恢复日志损坏，请保留数据目录联系支持');
  }
  writeFiles(root, { '.restore-journal.json': JSON.stringify(journal) });
  const lock = await acquireInstanceLock({ VORN_DATA_ROOT: root });
  await expect(recover()).rejects.toThrow(/^已在运行/);
  await lock.release();
  const movedLock = await acquireInstanceLock({ VORN_DATA_ROOT: journal.old });
  await expect(recover()).rejects.toThrow(/^已在运行/);
  await movedLock.release();
  expect(readFiles(root)).toMatchObject(live);
  await recover();
  expect(readFiles(join(root, '.data'))).toEqual({ file: 'old' });
});

test('a directory backup comes back with the settings, the key and the product files of this computer', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  // A process was killed while it stored this one.
  const draft = `whatsapp/media/live.jpg.${randomUUID()}.tmp`;
  const local = {
    ...live,
    [`.data/${draft}`]: 'half',
    '.data/imports/product.jpg': 'product',
    '.data/config/pricing.json': '{}',
  };
  const { dataRoot, folder, safety } = await openRestore(local);
  await runBackup({ projectRoot: dataRoot });
  writeFiles(dataRoot, { '.data/whatsapp/media/later.jpg': 'later' });
  const [record] = (await safety.status()).records.filter(({ legacy }) => legacy);
  await safety.restore(record?.path ?? '');
  expect(readFiles(join(dataRoot, '.data'))).toEqual({
    'whatsapp/pgdata/PG_VERSION': '19',
    'whatsapp/media/live.jpg': 'live',
    [draft]: 'half',
    'imports/product.jpg': 'product',
    'config/pricing.json': '{}',
    'config/backup.json': live['.data/config/backup.json'],
    'config/installation-id': 'live',
    'runtime.json': '{}',
    'dev-master.key': masterKey,
  });
  expect(readEnvFile(join(dataRoot, '.env'))).toEqual({
    CRM_BASE_URL: 'live',
    SESSION_MASTER_KEY: masterKey,
    DATABASE_CLIENT: 'embedded',
    EMBEDDED_DB_PATH: '.data/whatsapp/pgdata',
    MEDIA_STORAGE_PATH: '.data/whatsapp/media',
  });
  writeFiles(record?.path ?? '', { 'media/more.jpg': '' });
  const again = new DataSafety({ dataRoot, defaultDirectory: folder });
  await expect(again.restore(record?.path ?? '')).rejects.toThrow('旧备份文件数量或大小不一致');
  expect(readdirSync(dataRoot)).toEqual(['.data', '.env', 'backup']);
});
