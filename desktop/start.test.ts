import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newDataRoot, runtimeRecord, startProgram } from '../test/builders/api-process.ts';

const stopped = (root: string) => !existsSync(join(root, '.data/workbench.lock'));

test('prints where the page is, and gives it its login until it is asked to stop', async () => {
  const root = newDataRoot();
  const { program, ended, output } = await startProgram('desktop/start.ts', root);
  await expect.poll(output, { timeout: 20_000 }).toMatch(/\n$/);
  const [, page = ''] = /^Quorvel: (http:\S+\/quendral\/)\n$/.exec(output()) ?? [];
  expect(await (await fetch(page)).text()).toContain('<title>Quorvel</title>');
  expect(await (await fetch(`${page}api/v1/accounts`)).json()).toEqual([]);
  const { apiPort, apiPid, pid } = runtimeRecord(root) ?? {};
  expect(pid).toBe(program.pid);
  expect((await fetch(`http://127.0.0.1:${apiPort}/api/v1/accounts`)).status).toBe(401);

  program.kill('SIGTERM');
  expect((await ended).code).toBe(0);
  expect(() => process.kill(apiPid ?? 0, 0)).toThrow('ESRCH');
  expect(stopped(root)).toBe(true);
});

test('says where to look when the API server does not start', async () => {
  const root = newDataRoot();
  const { ended } = await startProgram('desktop/start.ts', root, { DATABASE_CLIENT: 'oracle' });
  expect(await ended).toEqual({ code: 1, output: 'API 启动失败，请查看 .data/logs/desktop-api.log\n' });
  expect(stopped(root)).toBe(true);
});

test.skipIf(process.platform === 'win32')(
  'opens the window where Electron and a display are there',
  async () => {
    const root = newDataRoot();
    writeFileSync(join(root, 'electron'), '#!/bin/sh\necho "$1"\nexit 3\n', { mode: 0o700 });
    const { ended } = await startProgram('desktop/start.ts', root, {
      DISPLAY: ':0',
      ELECTRON_OVERRIDE_DIST_PATH: root,
    });
    expect(await ended).toEqual({
      code: 3,
      output: expect.stringMatching(/dist\/desktop\/start-electron\.js\n$/),
    });
  },
);
