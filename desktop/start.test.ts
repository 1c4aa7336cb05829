import { spawnSync } from 'node:child_process';
import { chmodSync, cpSync, existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { preparedDatabase } from '../server/db/open-database.ts';
import { newDataRoot, runtimeRecord, startProgram, until } from '../test/builders/api-process.ts';

const stopped = (root: string) => !existsSync(join(root, '.data/workbench.lock'));

test('prints where the page is, gives it its login until it is asked to stop, and backs up at the next start', async () => {
  const root = newDataRoot();
  const { program, ended, output } = await startProgram('desktop/start.ts', root);
  await until(program, () => output().endsWith('\n') || undefined);
  const [, page = ''] = /^Quorvel: (http:\S+\/quendral\/)\n$/.exec(output()) ?? [];
  expect(await (await fetch(page)).text()).toContain('<title>Quorvel</title>');
  expect(await (await fetch(`${page}api/v1/accounts`)).json()).toEqual([]);
  const { apiPort, apiPid, pid } = runtimeRecord(root) ?? {};
  expect(pid).toBe(program.pid);
  expect((await fetch(`http://127.0.0.1:${apiPort}/api/v1/accounts`)).status).toBe(401);

  const second = await startProgram('desktop/start.ts', root);
  expect(await second.ended).toEqual({ code: 1, output: `已在运行（进程 ${pid}）：${page}\n` });

  program.kill('SIGTERM');
  expect((await ended).code).toBe(0);
  expect(() => process.kill(apiPid ?? 0, 0)).toThrow('ESRCH');
  expect(stopped(root)).toBe(true);

  // There is something to lose now.
  const next = await startProgram('desktop/start.ts', root);
  await until(next.program, () => next.output().includes('Quorvel') || undefined);
  expect(next.output()).toMatch(/^正在自动备份…\nQuorvel: .*\n$/);
  expect(readdirSync(join(root, 'backup'))).toEqual([
    expect.stringMatching(/^[\d-]+\.zip$/),
    expect.stringMatching(/\.zip\.json$/),
  ]);
  next.program.kill('SIGHUP');
  expect((await next.ended).code).toBe(0);
});

test('says which folder cannot be written', async () => {
  const root = newDataRoot();
  writeFileSync(join(root, '.data'), 'a file');
  const { ended } = await startProgram('desktop/start.ts', root);
  const output = `数据文件夹无法写入：${join(root, '.data')}。请检查它的权限和磁盘空间，然后重新打开。\n`;
  expect(await ended).toEqual({ code: 1, output });
});

test('says where to look when the API server does not start', async () => {
  const root = newDataRoot();
  const { ended } = await startProgram('desktop/start.ts', root, { DATABASE_CLIENT: 'oracle' });
  expect(await ended).toEqual({ code: 1, output: 'API 启动失败，请查看 .data/logs/desktop-api.log\n' });
  expect(stopped(root)).toBe(true);
});

test('says how to go on from a damaged database', async () => {
  const root = newDataRoot();
  const database = join(root, '.data/whatsapp/pgdata');
  cpSync(preparedDatabase, database, { recursive: true });
  writeFileSync(join(database, 'global/pg_control'), 'damaged');
  const { ended } = await startProgram('desktop/start.ts', root);
  const { code, output } = await ended;
  expect(code).toBe(1);
  expect(output).toMatch(
    /\nAPI 启动失败，请查看 \.data\/logs\/desktop-api\.log\n数据库无法打开。.*请将 \.data 文件夹改名保留，重新打开后从备份恢复。\n$/,
  );
  expect(stopped(root)).toBe(true);
});

test.runIf(spawnSync('unshare', ['--user', 'true']).status === 0)(
  'a database that another user’s start has touched is no damaged one',
  () => {
    const root = newDataRoot();
    const database = join(root, '.data/whatsapp/pgdata');
    cpSync(preparedDatabase, database, { recursive: true });
    chmodSync(join(database, 'global/pg_control'), 0);
    // There not even root may read it.
    const { stderr } = spawnSync('unshare', ['--user', process.execPath, 'desktop/start.ts'], {
      env: { PATH: process.env.PATH, VORN_DATA_ROOT: root },
      encoding: 'utf8',
    });
    expect(stderr).toMatch(/\n数据文件夹无法写入：.*请检查它的权限和磁盘空间，然后重新打开。\n$/);
    expect(stderr).not.toContain('改名');
  },
);

test.skipIf(process.platform === 'win32')(
  'opens the window where Electron and a display are there',
  async () => {
    const root = newDataRoot();
    writeFileSync(join(root, 'electron'), '#!/bin/sh\necho "$1$ELECTRON_RUN_AS_NODE"\nexit 3\n', {
      mode: 0o700,
    });
    const { ended } = await startProgram('desktop/start.ts', root, {
      DISPLAY: ':0',
      ELECTRON_OVERRIDE_DIST_PATH: root,
      ELECTRON_RUN_AS_NODE: '1',
    });
    expect(await ended).toEqual({
      code: 3,
      output: expect.stringMatching(/dist\/desktop\/start-electron\.js\n$/),
    });
  },
);
