import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { writeRuntime } from '../../tools/runtime/runtime-record.ts';
import { loadConfig } from '../config.ts';
import { NetworkProxyService } from '../network/proxy-service.ts';
import { EncryptionService } from '../security/encryption.ts';
import { workbenchRuntimeRoutes } from './runtime.ts';

let root: string;
beforeEach(() => {
  root = newDataRoot();
});

async function startServer(variables: NodeJS.ProcessEnv = {}) {
  const environment = { VORN_DATA_ROOT: root, ...variables };
  const config = loadConfig({ WA_WEB_PROXY_URL: 'http://me:s3cret@127.0.0.1:7890', ...variables });
  const network = new NetworkProxyService({
    path: undefined,
    encryption: new EncryptionService(Buffer.alloc(32, 1)),
    config,
    now: Date.now,
  });
  const routes = workbenchRuntimeRoutes({
    version: '1.2.9',
    config,
    boundPort: () => 3201,
    network,
    environment,
  });
  return { ...(await serveRoutes(routes)), network, environment, config };
}

async function writeBackup(name: string, record: object = {}) {
  const content = { kind: 'velmora-whatsapp-backup', createdAt: '2026-03-01T08:00:00Z', bytes: 7, ...record };
  await mkdir(join(root, 'backup', name), { recursive: true });
  await writeFile(join(root, 'backup', name, 'backup.json'), JSON.stringify(content));
}

test('a fresh installation', async () => {
  const { ask, config } = await startServer();
  expect(await ask('GET', '/runtime')).toEqual({
    status: 200,
    body: {
      version: '1.2.9',
      apiPort: 3201,
      requestedApiPort: 3200,
      proxy: 'http://127.0.0.1:7890（环境变量）',
      storage: {
        database: config.embeddedDbPath,
        media: config.mediaStoragePath,
        avatars: config.avatarStoragePath,
        imports: config.workbenchImportsPath,
      },
      logDirectory: join(root, '.data', 'logs'),
      canOpenLogs: false,
      backups: [],
      backupStatus: '暂无备份记录',
    },
  });
  expect(await ask('POST', '/open-logs')).toEqual({
    status: 403,
    body: { error: '当前未启用桌面目录操作，请使用下方路径。' },
  });
});

test('an installation with a shell, a proxy setting and backups', async () => {
  const { ask, network, environment } = await startServer();
  await network.save('u_wang', '', 'direct');
  const record = { launchId: 'a', pid: 1, webPort: 5291, requestedWebPort: 5290 };
  await writeRuntime({ ...record, apiPid: process.pid }, environment);
  const days = ['01', '02', '03', '04', '05', '06', '07', '08'];
  for (const day of days) await writeBackup(`2026-03-${day}-1830`);
  await writeBackup('2026-03-09-1830', { kind: 'another' });
  await writeBackup('2026-03-10');
  await mkdir(join(root, 'backup', '2026-03-11-1830'));
  await writeFile(join(root, '.data', 'backup.log'), 'a [INFO] done\nb [WARN] slow\n');

  const { body } = await ask('GET', '/runtime');
  expect(body).toMatchObject({
    webPort: 5291,
    requestedWebPort: 5290,
    proxy: '直连（设置）',
    backupStatus: '最近备份有警告，请检查备份日志',
  });
  expect(body.backups.map(({ name }: { name: string }) => name)).toEqual(
    days
      .map((day) => `2026-03-${day}-1830`)
      .reverse()
      .slice(0, 7),
  );
  expect(body.backups[0]).toMatchObject({ createdAt: '2026-03-01T08:00:00Z', bytes: '7' });

  await writeRuntime({ ...record, apiPid: process.pid + 1 }, environment);
  expect((await ask('GET', '/runtime')).body).not.toHaveProperty('webPort');
});

test.skipIf(process.platform === 'win32')(
  'the file manager opens the log folder on the desktop only',
  async () => {
    const fileManager = join(root, process.platform === 'darwin' ? 'open' : 'xdg-open');
    await writeFile(fileManager, '#!/bin/sh\necho "$@" > "$0.log"\n');
    await chmod(fileManager, 0o755);
    const desktop = { DESKTOP_ACTIONS_ENABLED: 'true', LOG_DIRECTORY: 'my logs' };
    const { ask } = await startServer({ ...desktop, PATH: root });
    expect(await ask('POST', '/open-logs')).toEqual({ status: 204, body: '' });
    const opened = () => readFile(`${fileManager}.log`, 'utf8').catch(() => '');
    await expect.poll(opened).toBe(`${join(root, 'my logs')}\n`);

    const without = await startServer({ ...desktop, PATH: join(root, 'my logs') });
    expect(await without.ask('POST', '/open-logs')).toMatchObject({ status: 500 });
  },
);
